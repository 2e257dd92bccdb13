/** For a moment in which many places are looked for that lie together, and most are not there. */
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import { errorCode } from "./error-code";
import { anySpelling } from "./spelling";

/** Under which a folder's entries are found: most desktops' disks take some different spellings for one name. */
export const nameKey = (name: string) => (process.platform === "linux" ? name : anySpelling(name));

interface Listing {
  entries: ReadonlyMap<string, Dirent>;
  /** Linux has such disks too: sticks, and shares of other computers. */
  spellings: ReadonlySet<string>;
}
const listingOf = (entries: readonly Dirent[]): Listing => ({
  entries: new Map(entries.map((entry) => [nameKey(entry.name), entry])),
  spellings: new Set(entries.map(({ name }) => anySpelling(name))),
});

export interface FolderReader {
  /** Reads each folder once, and none that cannot be there. Rejects when it can be entered and not be read. */
  entriesOf(folder: string): Promise<ReadonlyMap<string, Dirent>>;
  namesIn(folder: string): Promise<string[]>;
}

export function createFolderReader(): FolderReader {
  const known = new Map<string, Promise<Listing>>();
  /** By what the nearest folder above it holds that was read. */
  async function isMissing(folder: string): Promise<boolean> {
    for (let [step, above] = [folder, dirname(folder)]; above !== step; [step, above] = [above, dirname(above)]) {
      const listing = await known.get(above)?.catch(() => undefined);
      if (listing) return !listing.spellings.has(anySpelling(basename(step)));
    }
    return false;
  }
  async function read(folder: string): Promise<Listing> {
    if (await isMissing(folder)) return listingOf([]);
    try {
      return listingOf(await readdir(folder, { withFileTypes: true }));
    } catch (error) {
      if (/^(ENOENT|ENOTDIR)$/.test(errorCode(error) ?? "")) return listingOf([]);
      throw error;
    }
  }
  async function entriesOf(path: string): Promise<ReadonlyMap<string, Dirent>> {
    const folder = resolve(path);
    const listing = known.get(folder) ?? read(folder);
    known.set(folder, listing);
    return (await listing).entries;
  }
  return {
    entriesOf,
    namesIn: async (folder) => Array.from((await entriesOf(folder)).values(), ({ name }) => name),
  };
}
