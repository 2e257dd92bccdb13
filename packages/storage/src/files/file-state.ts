import { lstatSync, statSync, type BigIntStats } from "node:fs";

/**
 * Tells versions of a file apart without reading it: as long as the stamp is the same, what was read of the file
 * still holds. Undefined when there is no file.
 */
export function fileStamp(path: string): string | undefined {
  const file = statSync(path, { bigint: true, throwIfNoEntry: false });
  return file && stampOf(file);
}

export const stampOf = ({ ino, size, mtimeNs }: BigIntStats): string => `${ino}-${size}-${mtimeNs}`;

/** An empty file, or a folder of its name, holds nothing that anybody could miss. */
export function hasContent(path: string): boolean {
  const found = statSync(path, { throwIfNoEntry: false });
  return found?.isFile() === true && found.size > 0;
}

/**
 * For a file of ours in a folder that others fill, before it is read whole. In front of a pipe the host would stand still
 * for ever, and a link to a device or a file of gigabytes would take its memory. One that is missing passes.
 */
export function assertPlainFile(path: string, mostBytes = Infinity): void {
  const stats = lstatSync(path, { throwIfNoEntry: false });
  if (stats && !stats.isFile()) throw new Error(`不是普通文件: ${path}`);
  if (stats && stats.size > mostBytes) throw new Error(`文件过大: ${path}`);
}
