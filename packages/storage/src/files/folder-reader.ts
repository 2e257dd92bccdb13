/** For a moment in which many places are looked for that lie together, and most are not there. */
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import { errorCode } from "./error-code";
import { anySpelling } from "./spelling";

/** By `anySpelling`: whether the disk takes some names for one, only the disk knows. */
type Listing = ReadonlyMap<string, readonly Dirent[]>;

export interface FolderReader {
  /** All that the disk may take for this path. Reads each folder once, and none that cannot be there. */
  entriesLike(path: string): Promise<readonly Dirent[]>;
  /** Both reject when the folder can be entered and not be read. */
  namesIn(folder: string): Promise<string[]>;
}

export function createFolderReader(): FolderReader {
  const known = new Map<string, Promise<Listing>>();
  /** By what the nearest folder above it holds that was read. */
  async function isMissing(folder: string): Promise<boolean> {
    for (let [step, above] = [folder, dirname(folder)]; above !== step; [step, above] = [above, dirname(above)]) {
      const listing = await known.get(above)?.catch(() => undefined);
      if (listing) return !listing.has(anySpelling(basename(step)));
    }
    return false;
  }
  async function read(folder: string): Promise<Listing> {
    if (await isMissing(folder)) return new Map();
    try {
      return Map.groupBy(await readdir(folder, { withFileTypes: true }), ({ name }) => anySpelling(name));
    } catch (error) {
      if (/^(ENOENT|ENOTDIR)$/.test(errorCode(error) ?? "")) return new Map();
      throw error;
    }
  }
  function listingOf(path: string): Promise<Listing> {
    const folder = resolve(path);
    const listing = known.get(folder) ?? read(folder);
    known.set(folder, listing);
    return listing;
  }
  return {
    entriesLike: async (path) => (await listingOf(dirname(path))).get(anySpelling(basename(path))) ?? [],
    namesIn: async (folder) => [...(await listingOf(folder)).values()].flat().map(({ name }) => name),
  };
}
