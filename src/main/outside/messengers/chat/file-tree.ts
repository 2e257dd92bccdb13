/** A folder as a few lines of text, for who cannot look at it. */
import { readdirSync, type Dirent } from "node:fs";
import { join } from "node:path";

const SKIPPED = new Set(["node_modules", "dist", "build", "target", "__pycache__", "venv"]);
const usual = {
  maxDepth: 2,
  maxEntries: 30,
  dirIcon: "📁 ",
  fileIcon: "📄 ",
  /** What lies in the folder itself and is no work. */
  isHidden: (_name: string) => false,
};

export function listFileTree(directory: string, options: Partial<typeof usual> = {}): string[] {
  const { maxDepth, maxEntries, dirIcon, fileIcon, isHidden } = { ...usual, ...options };
  const lines: string[] = [];

  /** False when there was no room for all. */
  function walk(folder: string, depth: number, prefix: string): boolean {
    if (depth > maxDepth) return true;
    const entries = entriesOf(folder).filter(({ name }) => depth > 0 || !isHidden(name));
    for (const [place, entry] of entries.entries()) {
      if (lines.length >= maxEntries) return false;
      const isLast = place === entries.length - 1;
      const connector = isLast ? "└─ " : "├─ ";
      if (!entry.isDirectory()) {
        lines.push(`${prefix}${connector}${fileIcon}${entry.name}`);
        continue;
      }
      lines.push(`${prefix}${connector}${dirIcon}${entry.name}/`);
      if (!walk(join(folder, entry.name), depth + 1, prefix + (isLast ? "   " : "│  "))) return false;
    }
    return true;
  }
  walk(directory, 0, "");
  return lines;
}

/** Folders first, without what nobody looks for. */
export function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter(({ name }) => !name.startsWith(".") && !SKIPPED.has(name))
      .toSorted(
        (one, other) =>
          Number(other.isDirectory()) - Number(one.isDirectory()) || one.name.localeCompare(other.name, "zh-CN"),
      );
  } catch {
    return [];
  }
}
