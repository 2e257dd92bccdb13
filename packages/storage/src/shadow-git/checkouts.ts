/** Git itself puts other files into a project: with another branch, or with what is pulled. Its log of HEAD tells. */
import { closeSync, openSync, readSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { onDisk } from "../files";
import { COMMITTED, gitFolderOf, MOVED, type Git } from "../git";
import type { SeenChange } from "./records";

const LONGEST_NEWS = 64 * 1024;
const NAMES_BETWEEN = ["diff-tree", "-r", "-z", "--name-only", "--no-renames"];

type Likelihood = SeenChange["isByGit"];

export function watchCheckouts(rootPath: string, git: Git | undefined) {
  const sizes = new Map<string, number>();

  function newsIn(log: string): string {
    const size = statSync(onDisk(log), { throwIfNoEntry: false })?.size;
    const known = sizes.get(log) ?? size ?? 0;
    sizes.set(log, size ?? 0);
    if (size === undefined || size <= known) return "";
    const file = openSync(onDisk(log), "r");
    try {
      const bytes = Buffer.alloc(Math.min(size - known, LONGEST_NEWS));
      return bytes.toString("utf8", 0, readSync(file, bytes, 0, bytes.length, known));
    } finally {
      closeSync(file);
    }
  }

  async function replacedIn(repository: string): Promise<((path: string) => Likelihood) | undefined> {
    const news = attempt(() => newsIn(join(gitFolderOf(repository), "logs", "HEAD")));
    const moves = news.split("\n").filter((line) => replacesFiles(line.slice(line.indexOf("\t") + 1)));
    if (moves.length === 0) return undefined;
    const [from, to] = [moves[0]!.split(" ")[0]!, moves.at(-1)!.split(" ")[1]!];
    const folder = dirname(repository);
    // Comparing two commits does not show what git has thrown away, or put back in two steps.
    const compared = from !== to && (await git?.runIn(folder, [...NAMES_BETWEEN, from, to]));
    if (!compared || !compared.ok) return () => "perhaps";
    const replaced = new Set(compared.stdout.split("\0").map((name) => join(folder, name)));
    return (path) => (replaced.has(path) ? "surely" : undefined);
  }

  /**
   * Tells which files git has replaced since the last time, in the repositories with these ".git" or the one around the
   * root. Where that cannot be told, it may have been any.
   */
  return async function replacedFiles(repositories: readonly string[]): Promise<(path: string) => Likelihood> {
    const around: string[] = [];
    for (let folder = dirname(rootPath); folder !== dirname(folder); folder = dirname(folder)) around.push(folder);
    const all = [...repositories.map((path) => join(rootPath, path)), ...around.map((folder) => join(folder, ".git"))];
    // Each log is read, so that none is news the next time.
    const replaced = (await Promise.all(all.map(replacedIn))).filter((each) => each !== undefined);
    return (path) => {
      const found = replaced.map((likelihoodOf) => likelihoodOf(join(rootPath, path)));
      return found.find((each) => each === "surely") ?? found.find(Boolean);
    };
  };
}

/** A commit takes files as they are. */
const replacesFiles = (entry: string) => (MOVED.test(entry) || COMMITTED.test(entry)) && !entry.startsWith("commit");

function attempt(read: () => string): string {
  try {
    return read();
  } catch {
    return "";
  }
}
