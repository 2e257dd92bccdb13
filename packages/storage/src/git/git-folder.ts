import { readFileSync, statSync } from "node:fs";
import { dirname, join, parse, resolve } from "node:path";
import { onDisk } from "../files";

const LONGEST_POINTER = 8 * 1024;

/** Where a repository keeps its data, by its ".git". In a linked worktree and a submodule that is a file, which says so. */
export const gitFolderOf = (repository: string): string => namedIn(repository, /^gitdir: (.+)$/m) ?? repository;

/** The folder for what all worktrees of a repository share, such as its configuration. */
export function sharedGitFolderOf(repository: string): string {
  const folder = gitFolderOf(repository);
  return namedIn(join(folder, "commondir"), /^(.+)$/m, folder) ?? folder;
}

function namedIn(pointer: string, pattern: RegExp, start = dirname(pointer)): string | undefined {
  const named = pattern.exec(readPointer(pointer))?.[1];
  if (!named) return undefined;
  const folder = resolve(start, named);
  // Windows would show its user to any server that a project names.
  const { root } = parse(folder);
  return root.startsWith("\\\\") && root !== parse(pointer).root ? undefined : folder;
}

/** Empty for anything but a small, ordinary file. */
function readPointer(path: string): string {
  try {
    const stats = statSync(onDisk(path));
    return stats.isFile() && stats.size <= LONGEST_POINTER ? readFileSync(onDisk(path), "utf8") : "";
  } catch {
    return "";
  }
}
