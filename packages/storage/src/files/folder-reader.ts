/** For a moment in which many places are looked for that lie together, and most are not there. */
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import { errorCode } from "./error-code";

/** Under which a folder's entries are found: most desktops' disks take some different spellings for one name. */
export const nameKey = (name: string) => (process.platform === "linux" ? name : name.toLowerCase().normalize());

export interface FolderReader {
  /** Reads each folder once, and none that cannot be there. Rejects when it can be entered and not be read. */
  entriesOf(folder: string): Promise<ReadonlyMap<string, Dirent>>;
  namesIn(folder: string): Promise<string[]>;
}

export function createFolderReader(): FolderReader {
  const known = new Map<string, Promise<ReadonlyMap<string, Dirent>>>();
  /** By what the nearest folder above it holds that was read. */
  async function isMissing(folder: string): Promise<boolean> {
    for (let [step, above] = [folder, dirname(folder)]; above !== step; [step, above] = [above, dirname(above)]) {
      const entries = await known.get(above)?.catch(() => undefined);
      if (entries) return !entries.has(nameKey(basename(step)));
    }
    return false;
  }
  async function read(folder: string): Promise<ReadonlyMap<string, Dirent>> {
    if (await isMissing(folder)) return new Map();
    try {
      const entries = await readdir(folder, { withFileTypes: true });
      return new Map(entries.map((entry) => [nameKey(entry.name), entry]));
    } catch (error) {
      if (/^(ENOENT|ENOTDIR)$/.test(errorCode(error) ?? "")) return new Map();
      throw error;
    }
  }
  function entriesOf(path: string): Promise<ReadonlyMap<string, Dirent>> {
    const folder = resolve(path);
    const entries = known.get(folder) ?? read(folder);
    known.set(folder, entries);
    return entries;
  }
  return {
    entriesOf,
    namesIn: async (folder) => Array.from((await entriesOf(folder)).values(), ({ name }) => name),
  };
}
