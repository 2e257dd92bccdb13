/** Where the disk ignores case, a file that was renamed to "README" is still found as "readme". */
import { join } from "node:path";
import { readFolderSync } from "./disk-names";

/** The same for all spellings that such a disk takes for one name. */
export const anySpelling = (name: string) => name.normalize().toLowerCase();

/** The path as the folders list it. Undefined when they list no spelling of it. */
export function listedPath(rootPath: string, relativePath: string): string | undefined {
  let path = rootPath;
  for (const wanted of relativePath.split("/")) {
    const names = readFolderSync(path).filter(({ name }) => anySpelling(name) === anySpelling(wanted));
    if (names.length === 0) return undefined;
    path = join(path, names.length === 1 ? names[0]!.name : wanted);
  }
  return path;
}
