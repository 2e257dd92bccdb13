import { lstatSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { assertHere } from "./away";
import { moveEntry } from "./copy-entry";
import { setAside } from "./damage";
import { onDisk } from "./disk-names";
import { flushFolders } from "./flush-all";

/** Folders with names that a power cut could still take. */
const unflushed = new Set<string>();

/**
 * Moves a finished file or folder to where it belongs; at no moment half of it is there. What has lain there without
 * belonging to anything keeps its bytes under another name, unless this is a file that has all of it. False when there
 * is nothing to move, or it `isOutdated` in the last moment. Its content has been flushed before, with `flushAll`, and
 * nobody is told that it is there before `flushPlaces`: many things together cost little.
 */
export async function putInPlace(
  source: string,
  target: string,
  { supersedes = false, isOutdated }: { supersedes?: boolean; isOutdated?(): boolean } = {},
): Promise<boolean> {
  if (!isThere(source)) return false;
  assertHere(target);
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  if (isOutdated?.()) return false;
  if (isThere(target) && !supersedes) setAside(target);
  await moveEntry(source, target, { isNameFlushed: false });
  unflushed.add(dirname(target));
  return true;
}

/** Also a link that leads nowhere. */
const isThere = (path: string): boolean => lstatSync(onDisk(path), { throwIfNoEntry: false }) !== undefined;

/** All that was put in place until now is there after a power cut too. */
export async function flushPlaces(): Promise<void> {
  const folders = [...unflushed];
  await flushFolders(folders);
  for (const folder of folders) unflushed.delete(folder);
}
