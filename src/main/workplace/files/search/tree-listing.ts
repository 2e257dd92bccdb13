import { readdir } from "node:fs/promises";
import { sep } from "node:path";
import { comparableText } from "@riziro/shared/text-search";
import { SKIPPED_FILES, SKIPPED_FOLDERS } from "../skipped-names";

export interface TreeEntry {
  name: string;
  /** From the listed folder on. */
  path: string;
  isDirectory: boolean;
  /** As they are compared with what somebody types. */
  soughtName: string;
  soughtPath: string;
}

const MAX_ENTRIES = 100_000;
const FOLDERS_AT_ONCE = 16;

export function treeEntry(name: string, path: string, isDirectory: boolean): TreeEntry {
  return { name, path, isDirectory, soughtName: comparableText(name).text, soughtPath: comparableText(path).text };
}

/** Level by level, so that in a huge tree the deepest is what is missing. Links are named and never followed. */
export async function listTree(root: string, isSafe: (real: string) => boolean): Promise<TreeEntry[]> {
  const entries: TreeEntry[] = [];
  const waiting = [""];
  while (waiting.length > 0 && entries.length < MAX_ENTRIES) {
    const folders = waiting.splice(0, FOLDERS_AT_ONCE).filter((folder) => isSafe(root + sep + folder));
    const listings = await Promise.all(
      folders.map((folder) => readdir(root + sep + folder, { withFileTypes: true }).catch(() => [])),
    );
    for (const [index, listing] of listings.entries()) {
      for (const found of listing) {
        const isDirectory = found.isDirectory();
        if (SKIPPED_FILES.has(found.name) || found.name === ".git") continue;
        if (isDirectory && SKIPPED_FOLDERS.has(found.name)) continue;
        const path = folders[index] + found.name;
        entries.push(treeEntry(found.name, path, isDirectory));
        if (isDirectory) waiting.push(path + sep);
      }
    }
  }
  return entries;
}
