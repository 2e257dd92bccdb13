import { statSync } from "node:fs";

/** An empty file, or a folder of its name, holds nothing that anybody could miss. */
export function hasContent(path: string): boolean {
  const found = statSync(path, { throwIfNoEntry: false });
  return found?.isFile() === true && found.size > 0;
}
