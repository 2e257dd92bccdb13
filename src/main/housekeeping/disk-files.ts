/** Files as they take room on the disk. No link is followed, and what cannot be read, or has just gone, is passed over. */
import type { Stats } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";

export interface DiskFile {
  path: string;
  stats: Stats;
}

export interface Room {
  bytes: number;
  /** Of files. */
  count: number;
}

/** The disk answers several questions at a time, and whoever else asks it must not wait behind thousands. */
const AT_ONCE = 32;
/** A runaway folder must not keep us for ever. */
const MOST_FILES = 400_000;

export const statsOf = (path: string): Promise<Stats | undefined> => lstat(path).catch(() => undefined);

/** Of a folder all that lies below it. */
export async function* filesAt(path: string, most = MOST_FILES): AsyncGenerator<DiskFile> {
  let left = most;
  const folders: string[] = [];
  for (let paths = [path]; ;) {
    for (let begin = 0; begin < paths.length; begin += AT_ONCE) {
      const some = paths.slice(begin, begin + AT_ONCE);
      for (const [place, stats] of (await Promise.all(some.map(statsOf))).entries()) {
        if (stats?.isDirectory()) folders.push(some[place]!);
        else if (stats && left-- <= 0) return;
        else if (stats) yield { path: some[place]!, stats };
      }
    }
    const folder = folders.pop();
    if (folder === undefined) return;
    const names = await readdir(folder).catch((): string[] => []);
    paths = names.map((name) => join(folder, name));
  }
}

export async function measure(...paths: readonly string[]): Promise<Room> {
  const room = { bytes: 0, count: 0 };
  for (const path of paths) {
    for await (const { stats } of filesAt(path)) {
      room.bytes += stats.size;
      room.count++;
    }
  }
  return room;
}
