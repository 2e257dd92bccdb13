import { statSync } from "node:fs";

/**
 * Tells versions of a file apart without reading it: as long as the stamp is the same, what was read of the file
 * still holds. Undefined when there is no file.
 */
export function fileStamp(path: string): string | undefined {
  const file = statSync(path, { bigint: true, throwIfNoEntry: false });
  return file && `${file.ino}-${file.size}-${file.mtimeNs}`;
}
