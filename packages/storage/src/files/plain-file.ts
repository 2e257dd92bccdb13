import { lstatSync } from "node:fs";

/**
 * For a file of ours in a folder that others fill, before it is read whole. In front of a pipe the host would stand still
 * for ever, and a link to a device or a file of gigabytes would take its memory. One that is missing passes.
 */
export function assertPlainFile(path: string, mostBytes = Infinity): void {
  const stats = lstatSync(path, { throwIfNoEntry: false });
  if (stats && !stats.isFile()) throw new Error(`不是普通文件: ${path}`);
  if (stats && stats.size > mostBytes) throw new Error(`文件过大: ${path}`);
}
