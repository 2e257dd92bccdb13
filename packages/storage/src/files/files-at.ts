/** Files as they take room on the disk. No link is followed, and what cannot be read, or has just gone, is passed over. */
import type { Stats } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

interface DiskFile {
  path: string;
  stats: Stats;
}

/** The disk answers several questions at a time, and whoever else asks it must not wait behind thousands. */
const AT_ONCE = 32;
/** A runaway folder must not keep us for ever. */
const MOST_FILES = 400_000;

export const statsOf = (path: string): Promise<Stats | undefined> => lstat(path).catch(() => undefined);

/** Of a folder all that lies below it, in no order. */
export async function* filesAt(...wanted: readonly string[]): AsyncGenerator<DiskFile> {
  let left = MOST_FILES;
  const waiting = wanted.map((path) => ({ folder: dirname(path), names: [basename(path)] }));
  for (;;) {
    const paths: string[] = [];
    for (let last = waiting.at(-1); last && paths.length < AT_ONCE; last = waiting.at(-1)) {
      const name = last.names.pop();
      if (name === undefined) waiting.pop();
      else paths.push(join(last.folder, name));
    }
    if (paths.length === 0) return;
    for (const { names, stats, path } of await Promise.all(paths.map(look))) {
      if (names) waiting.push({ folder: path, names });
      else if (stats && left-- <= 0) return;
      else if (stats) yield { path, stats };
    }
  }
}

async function look(path: string): Promise<{ path: string; stats?: Stats | undefined; names?: string[] }> {
  const stats = await statsOf(path);
  if (!stats?.isDirectory()) return { path, stats };
  return { path, names: await readdir(path).catch(() => []) };
}

export interface Room {
  bytes: number;
  /** Of files. */
  count: number;
}

/** What these files and folders take, with all that lies in them. */
export async function measure(...paths: readonly string[]): Promise<Room> {
  const room = { bytes: 0, count: 0 };
  for await (const { stats } of filesAt(...paths)) {
    room.bytes += stats.size;
    room.count++;
  }
  return room;
}

/** Of several things together: how many they are, and what they take. */
export const roomOf = (all: readonly Room[]): Room => ({
  bytes: all.reduce((sum, { bytes }) => sum + bytes, 0),
  count: all.length,
});
