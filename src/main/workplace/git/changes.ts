/** What has changed in repositories since their last commit, and on a worktree since it left its base. */
import { basename, dirname, join, resolve } from "node:path";
import { anySpelling, isWithin, stepsWithin } from "@riziro/storage/files";
import type { GitChangedFile, GitChanges } from "@riziro/shared/messages";
import { parseLineCounts, parseNameStatus, parseStatus, type LineCounts, type StatusEntry } from "./listings";
import { entryAt, type Repositories } from "./repositories";

export type Changes = ReturnType<typeof createChanges>;
type RootChanges = Pick<GitChanges, "files" | "untrackedFiles" | "failures">;

/**
 * Callers share this one object, so it must not be changed in place.
 */
export const NO_CHANGES: GitChanges = { isGitRepo: false, files: [], untrackedFiles: [], gitRootNames: [] };
/**
 * The order is the order of preference. The list is walked only when the base asked for is its
 * first entry; another base is tried alone.
 */
const DEFAULT_BASES = ["origin/main", "origin/HEAD", "main", "master"];

/**
 * An added file gets the status `modified` and is told apart by `isNew`. A path without a count
 * gets zeros, and marks that do not apply are left out instead of being set to false.
 */
function changedFile(
  { path, kind, renamedFrom, isConflicted, isSubmodule }: StatusEntry,
  counts: LineCounts,
  gitRoot: string,
): GitChangedFile {
  return {
    filePath: path,
    status: kind === "deleted" ? kind : "modified",
    ...(counts.get(path) ?? { additions: 0, deletions: 0 }),
    gitRoot,
    ...(kind === "added" && { isNew: true }),
    ...(renamedFrom && { renamedFrom }),
    ...(isConflicted && { isConflicted }),
    ...(isSubmodule && { isSubmodule }),
  };
}

/**
 * True for a rename such as `Readme.md` to `README.md` on a disk that ignores case: both names
 * then lead to one entry with one inode. Where case counts, the old name is missing or has an
 * inode of its own. A revert depends on this, as it renames such a file back instead of restoring
 * the old one beside it.
 */
async function hasOnlyNewCase({ gitRoot, filePath, renamedFrom = "" }: GitChangedFile): Promise<boolean> {
  if (anySpelling(renamedFrom) !== anySpelling(filePath)) return false;
  const [there, own] = await Promise.all([renamedFrom, filePath].map((name) => entryAt(join(gitRoot, name))));
  return there !== undefined && there.ino === own?.ino;
}

/** `follow`: whoever asks wants to hear when the answer changes. */
export function createChanges(repositories: Repositories, follow: (root: string) => void) {
  const { run, ask, findGitRoot, findGitRoots, withSubmodules } = repositories;
  /** Answers are never kept: whoever asks has heard that something has changed. */
  const underWay = new Map<string, Promise<RootChanges>>();

  /** Neither command writes the index, as `git diff` would. */
  async function query(root: string, paths: string[]): Promise<RootChanges> {
    // The status decides which files are listed, and the numbers only add line counts. In a
    // repository without a commit `HEAD` does not resolve, so its files still show, with zeros.
    const [status, numbers] = await Promise.all([
      run(root, ["status", "--porcelain=v2", "-z", "--untracked-files=all", "--renames", "--", ...paths]),
      ask(root, "diff-index", "--numstat", "--ignore-cr-at-eol", "-z", "-M", "HEAD", "--", ...paths),
    ]);
    // A failure is returned and not thrown, since one rejection would make the `Promise.all` in
    // `getUnstagedChanges` lose the answers of the other repositories.
    if (!status?.ok) {
      const reason = status?.stderr.trim().split("\n")[0] ?? "未找到 Git";
      console.error("[git-diff-service] git 命令失败:", root, reason);
      return { files: [], untrackedFiles: [], failures: [{ gitRoot: root, reason }] };
    }
    const counts = parseLineCounts(numbers ?? "");
    // A project's conversations change with every message, and a name that ends in a slash is another repository.
    const isLeftOut = ({ path }: StatusEntry) => /(^|\/)\.riziro\/(sessions|blobs)\/|\/$/.test(path);
    const entries = parseStatus(status.stdout).filter((entry) => !isLeftOut(entry));
    const files = entries.flatMap((entry) => (entry.kind === "untracked" ? [] : changedFile(entry, counts, root)));
    for (const file of files) if (await hasOnlyNewCase(file)) file.hasOnlyNewCase = true;
    return {
      files,
      untrackedFiles: entries.flatMap(({ kind, path }) =>
        kind === "untracked" ? { filePath: path, gitRoot: root } : [],
      ),
    };
  }

  // Callers who ask the same while a query runs share its promise, and so its objects. The key
  // starts with the root and is joined by zeros, which no path can hold; `invalidate` cuts the
  // root out of it again.
  function changesOf(root: string, paths: string[] = []): Promise<RootChanges> {
    const key = [root, ...paths].join("\0");
    const running = underWay.get(key);
    if (running) return running;
    follow(root);
    // After `invalidate` a newer query may stand under the same key. The comparison keeps an older
    // one, when it ends, from removing its successor.
    const answer = query(root, paths).finally(() => underWay.get(key) === answer && underWay.delete(key));
    underWay.set(key, answer);
    return answer;
  }

  /** `scopes` are real paths of folders and files; nothing outside them is listed. */
  async function getUnstagedChanges(scopes: string[]): Promise<GitChanges> {
    const found = await Promise.all(
      scopes.map(async (scope) => {
        // A folder may hold several repositories. A file, or a path where nothing is found, is
        // looked up from its parent.
        if ((await entryAt(scope))?.isDirectory()) return findGitRoots(scope);
        return (await findGitRoot(dirname(scope))) ?? [];
      }),
    );
    const all = new Set((await Promise.all([...new Set(found.flat())].map(withSubmodules))).flat());
    // A root stays if it lies in a scope or a scope lies in it, which also sorts out what
    // `withSubmodules` has added elsewhere.
    const roots = [...all].filter((root) => scopes.some((scope) => isWithin(scope, root) || isWithin(root, scope)));
    const answers = await Promise.all(
      roots.map((root) => {
        if (scopes.some((scope) => isWithin(scope, root))) return changesOf(root);
        // For the root `/w/repo` and the scope `/w/repo/docs/a` git is asked about `docs/a` alone.
        // The list cannot be empty here, as the filter above kept this root for a scope inside it;
        // an empty one would mean the whole repository.
        const inside = scopes.filter((scope) => isWithin(root, scope));
        return changesOf(
          root,
          inside.map((scope) => stepsWithin(root, scope).join("/")),
        );
      }),
    );
    const failures = answers.flatMap((answer) => answer.failures ?? []);
    return {
      isGitRepo: roots.length > 0,
      files: answers.flatMap(({ files }) => files),
      untrackedFiles: answers.flatMap(({ untrackedFiles }) => untrackedFiles),
      gitRootNames: roots.map((root) => basename(root)),
      ...(failures.length > 0 && { failures }),
    };
  }

  /** The commit at which the work left its base. Nothing is fetched: that would run what the repository names for it. */
  async function forkPointOf(root: string, base: string): Promise<string | undefined> {
    for (const candidate of base === DEFAULT_BASES[0] ? DEFAULT_BASES : [base]) {
      // The marker before the candidate makes git read it as a revision even if it starts with a
      // dash. A candidate that gives no commit leads on to the next.
      const commit = await ask(root, "merge-base", "--end-of-options", candidate, "HEAD");
      if (commit) return commit.trim();
    }
    return undefined;
  }

  // Compares the fork point with `HEAD`, so commits that the base has gained since do not appear.
  // Without a fork point the list is empty.
  async function committedSince(root: string, base: string): Promise<GitChangedFile[]> {
    const commit = await forkPointOf(root, base);
    if (!commit) return [];
    // Names with their kinds and line counts come from two runs over the same pair of commits, and
    // are joined by path.
    const compare = async (form: string) =>
      (await ask(root, "diff-tree", "-r", "-z", "-M", "--ignore-cr-at-eol", form, commit, "HEAD")) ?? "";
    const [names, numbers] = await Promise.all([compare("--name-status"), compare("--numstat")]);
    const counts = parseLineCounts(numbers);
    return parseNameStatus(names).map((entry) => ({
      ...changedFile(entry, counts, root),
      ...(entry.kind === "added" && { status: "untracked" }),
    }));
  }

  // Joins what was committed since the fork point with what is still pending, one record for each
  // path.
  async function getWorktreeChanges(worktree: string, base = DEFAULT_BASES[0]!): Promise<GitChanges> {
    const root = (await entryAt(worktree)) && (await findGitRoot(worktree));
    if (!root) return NO_CHANGES;
    const [committed, pending] = await Promise.all([committedSince(root, base), changesOf(root)]);
    const files = new Map(committed.map((file) => [file.filePath, file]));
    // A file with 10 additions and 2 deletions in commits, and 3 and 1 pending, shows 13 and 3.
    // These are sums of two steps, so a line added and later removed counts in both. `uncommitted`
    // keeps the pending part by itself.
    for (const file of pending.files) {
      const earlier = files.get(file.filePath);
      const { additions = 0, deletions = 0 } = earlier ?? {};
      files.set(file.filePath, {
        ...(earlier ?? file),
        ...(file.isConflicted && { isConflicted: true }),
        additions: additions + file.additions,
        deletions: deletions + file.deletions,
        uncommitted: file,
      });
    }
    // The root may lie above the folder asked about, and paths are relative to the root, so they
    // are joined to it before the comparison.
    const isShown = ({ filePath }: { filePath: string }) => isWithin(worktree, join(root, filePath));
    return {
      ...pending,
      isGitRepo: true,
      files: [...files.values()].filter(isShown),
      untrackedFiles: pending.untrackedFiles.filter((file) => isShown(file) && !files.has(file.filePath)),
      gitRootNames: [basename(root)],
    };
  }

  return {
    changesOf,
    forkPointOf,
    committedSince,
    getUnstagedChanges,
    getWorktreeChanges,
    /** A query that began before this change is joined no more. */
    invalidate(changedPath?: string): void {
      // Without a path every running query is forgotten. Those who already wait for one still get
      // its answer; only later callers start afresh. Deleting from a map while walking its keys is
      // allowed.
      for (const key of underWay.keys()) {
        if (!changedPath || isWithin(key.split("\0")[0]!, resolve(changedPath))) underWay.delete(key);
      }
    },
  };
}
