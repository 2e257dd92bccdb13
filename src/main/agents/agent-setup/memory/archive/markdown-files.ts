import { readdir } from "node:fs/promises";
import { join } from "node:path";

interface MarkdownFile {
  path: string;
  /** With "/" between its parts. */
  relativePath: string;
}

const MOST_FILES = 5000;

/** All below the folder, without links and what is hidden. A folder that cannot be read has none. */
export async function findMarkdownFiles(folder: string, steps: readonly string[] = [], found: MarkdownFile[] = []) {
  for (const entry of await readdir(join(folder, ...steps), { withFileTypes: true }).catch(() => [])) {
    const { name } = entry;
    if (found.length >= MOST_FILES) break;
    if (name.startsWith(".")) continue;
    const way = [...steps, name];
    if (entry.isDirectory()) await findMarkdownFiles(folder, way, found);
    else if (entry.isFile() && /\.md$/i.test(name))
      found.push({ path: join(folder, ...way), relativePath: way.join("/") });
  }
  return found;
}
