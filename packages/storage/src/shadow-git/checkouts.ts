/** Git itself puts other files into a project: with another branch, or with what is pulled. Its log of HEAD tells. */
import { closeSync, openSync, readSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { onDisk } from "../files";
import { gitFolderOf } from "../git/git-folder";

const LONGEST_NEWS = 64 * 1024;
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
    // Each log is read, so that none is news the next time.
    return all
      .map((repository) => attempt(() => newsIn(join(gitFolderOf(repository), "logs", "HEAD"))))
      .some((news) => REPLACES.test(news));
  };
}

function attempt(read: () => string): string {
  try {
    return read();
  } catch {
    return "";
  }
}
