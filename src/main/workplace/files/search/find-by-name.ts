import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { SKIPPED_FOLDERS } from "../skipped-names";

const MOST_FOLDERS = 500;
const isSearched = (name: string) => !name.startsWith(".") && !SKIPPED_FOLDERS.has(name) && name !== "target";

/**
 * The first regular file with exactly this name, a folder's own files before those of its folders. Links are neither
 * taken nor followed, and only so many folders are read that no disk is walked for one question.
 */
export async function findFileByName(root: string, name: string, maxDepth: number): Promise<string | undefined> {
  let descents = 0;
  async function search(folder: string, depth: number): Promise<string | undefined> {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    if (entries.some((entry) => entry.name === name && entry.isFile())) return join(folder, name);
    if (depth === maxDepth) return undefined;
    for (const entry of entries) {
      if (!entry.isDirectory() || !isSearched(entry.name)) continue;
      if (++descents > MOST_FOLDERS) return undefined;
      const found = await search(join(folder, entry.name), depth + 1);
      if (found) return found;
    }
    return undefined;
  }
  return search(root, 0);
}
