import type { Stats } from "node:fs";
import path from "node:path";
import { systemFunctions } from "../processes/windows/library";

const { GetFileAttributesW } = systemFunctions("kernel32.dll", {
  GetFileAttributesW: "int GetFileAttributesW(str16)",
});
const MISSING = -1;
/** Offline, or fetched when it is opened or read. */
const ELSEWHERE = 0x1000 | 0x40000 | 0x400000;

/** OneDrive and iCloud list files that they fetch from the net as soon as somebody reads them. */
export function isOnlyListed(file: string, { size, blocks }: Stats): boolean {
  // Files that are here may have no blocks either: Windows keeps small ones in its table, and Linux does not count
  // those of some disks.
  if (size === 0 || blocks > 0 || process.platform === "linux") return false;
  if (process.platform !== "win32") return true;
  const attributes = GetFileAttributesW(path.toNamespacedPath(file));
  return attributes !== MISSING && (attributes & ELSEWHERE) !== 0;
}
