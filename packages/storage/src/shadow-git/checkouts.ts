/** Git itself puts other files into a project: with another branch, or with what is pulled. Its log of HEAD tells. */
import { closeSync, openSync, readFileSync, readSync, statSync } from "node:fs";
import { dirname, join, parse, resolve } from "node:path";
import { onDisk } from "../files";

const LONGEST_NEWS = 64 * 1024;
const LONGEST_POINTER = 8 * 1024;
/** A commit takes files as they are. */
const REPLACES = /\t(checkout|pull|merge|rebase|reset|cherry-pick|revert)\b/;

export function watchCheckouts(rootPath: string) {
  const sizes = new Map<string, number>();

  function newsIn(log: string): string {
    const size = statSync(onDisk(log), { throwIfNoEntry: false })?.size;
    if (size === undefined) return "";
    const known = sizes.get(log) ?? size;
    sizes.set(log, size);
    if (size <= known) return "";
    const file = openSync(onDisk(log), "r");
    try {
      const bytes = Buffer.alloc(Math.min(size - known, LONGEST_NEWS));
      return bytes.toString("utf8", 0, readSync(file, bytes, 0, bytes.length, known));
    } finally {
      closeSync(file);
    }
  }

  /** Whether it has since the last time, in the repositories with these ".git" or the one around the root. */
  return function hasReplacedFiles(repositories: readonly string[]): boolean {
    const around: string[] = [];
    for (let folder = dirname(rootPath); folder !== dirname(folder); folder = dirname(folder)) around.push(folder);
    const all = [...repositories.map((path) => join(rootPath, path)), ...around.map((folder) => join(folder, ".git"))];
    // Each is read, so that none is news the next time.
    return all
      .map((repository) => attempt(() => newsIn(join(folderOf(repository), "logs", "HEAD"))))
      .some((news) => REPLACES.test(news));
  };
}

/** In a linked worktree and a submodule, a file says where it lies. */
function folderOf(repository: string): string {
  const stats = statSync(onDisk(repository));
  if (!stats.isFile() || stats.size > LONGEST_POINTER) return repository;
  const named = /^gitdir: (.+)$/m.exec(readFileSync(onDisk(repository), "utf8"))?.[1] ?? "";
  const folder = resolve(dirname(repository), named);
  // Windows would show its user to any server that a project names.
  const { root } = parse(folder);
  return root.startsWith("\\\\") && root !== parse(repository).root ? repository : folder;
}

function attempt(read: () => string): string {
  try {
    return read();
  } catch {
    return "";
  }
}
