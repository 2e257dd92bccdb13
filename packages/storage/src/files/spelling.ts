/** Some disks cannot tell `Fix` from `fix`, or `é` as one character from the same as two. */
import { join } from "node:path";
import { readFolderSync } from "./disk-names";

/** The same for all spellings that such a disk takes for one name, or path. */
export const anySpelling = (name: string) => name.normalize().toLowerCase();

/** The same for all spellings that the disks of this system usually take for one. */
export function folded(path: string): string {
  if (process.platform === "darwin") return anySpelling(path);
  // Windows knows `é` as one character and as two for different names.
  return process.platform === "win32" ? path.toLowerCase() : path;
}

/** The path as the folders list it: a file that was renamed to "README" is still found as "readme". Undefined when they list no spelling of it. */
export function listedPath(rootPath: string, relativePath: string): string | undefined {
  let path = rootPath;
  for (const wanted of relativePath.split("/")) {
    const names = readFolderSync(path).filter(({ name }) => anySpelling(name) === anySpelling(wanted));
    if (names.length === 0) return undefined;
    path = join(path, names.length === 1 ? names[0]!.name : wanted);
  }
  return path;
}
