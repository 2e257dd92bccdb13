/**
 * What a rewind of files means for the person's repositories. Commits stay, so it says how many there are; what was
 * staged of the changes that go is no longer staged, and what was taken out of the stash lies there again.
 */
import { lstat } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import { COMMITTED, MOVED, type Git } from "@riziro/storage/git";
import type { MovedHead } from "@riziro/shared/messages";
import { createOpenOperations } from "./open-operations";
import { createRepositories } from "./repositories";
import { createStashes } from "./stashes";

/** By repository, the names of files in it. */
type StagedFiles = ReadonlyMap<string, readonly string[]>;

export type RepositoryWayBack = ReturnType<typeof createRepositoryWayBack>;

interface HeadEntry {
  at: number;
  /** On which HEAD has stood since. */
  commit: string;
  what: string;
}

const NAMES_AT_ONCE = 200;
const MOST_LOOKED_AT = 2000;

export function createRepositoryWayBack(findGit: () => Promise<Git | undefined>) {
  const repositories = createRepositories(findGit);
  const { ask, run, findGitRoot, findGitRoots } = repositories;

  async function byRepository(paths: readonly string[]): Promise<Map<string, string[]>> {
    const roots = new Map<string, Promise<string | undefined>>();
    const found = new Map<string, string[]>();
    for (const path of paths) {
      const folder = dirname(path);
      if (!roots.has(folder)) roots.set(folder, findGitRoot(folder));
      const root = await roots.get(folder);
      if (root) found.set(root, [...(found.get(root) ?? []), relative(root, path).replaceAll(sep, "/")]);
    }
    return found;
  }

  /** The newest first. */
  async function readHeadLog(root: string): Promise<HeadEntry[]> {
    const format = ["--date=unix", "--format=%gd %H %gs"];
    const log = (await ask(root, "log", "-g", `-${MOST_LOOKED_AT}`, ...format, "HEAD", "--")) ?? "";
    return [...log.matchAll(/^HEAD@\{(\d+)\} (\w+) (.*)$/gm)].map(([, time, commit, what]) => ({
      at: Number(time) * 1000,
      commit: commit!,
      what: what!,
    }));
  }

  return {
    ...createOpenOperations(repositories),
    ...createStashes(repositories),

    /** In the repositories at these folders, what was done at a time that counts. */
    async headTraces(folders: readonly string[], counts: (at: number) => boolean) {
      const roots = new Set((await Promise.all(folders.map(findGitRoots))).flat());
      const movedHeads: MovedHead[] = [];
      let commits = 0;
      for (const root of roots) {
        const log = await readHeadLog(root);
        const isTheirs = ({ at }: HeadEntry) => counts(at);
        commits += log.filter((entry) => COMMITTED.test(entry.what) && isTheirs(entry)).length;
        if (!hasMoved(log, isTheirs)) continue;
        const branch = (await ask(root, "symbolic-ref", "--short", "HEAD"))?.trim();
        movedHeads.push({ root, head: branch ?? log[0]!.commit.slice(0, 7) });
      }
      return { commits, movedHeads };
    },

    async committedFile(path: string): Promise<{ sha?: string | undefined; at?: number | undefined }> {
      const [found] = await byRepository([path]);
      if (!found) return {};
      const [root, names] = found;
      const sha = await ask(root, "rev-parse", "--verify", "--quiet", `HEAD:${names[0]!}`);
      const time = await ask(root, "log", "-1", "--format=%ct", "HEAD", "--", names[0]!);
      return { sha: sha?.trim(), at: Number(time) * 1000 || undefined };
    },

    /** Absolute paths, in the repositories at this folder. */
    async stagedIn(folder: string): Promise<string[]> {
      const namesIn = async (root: string) =>
        (await ask(root, "diff", "--cached", "--name-only", "-z", "--no-renames"))?.split("\0").filter(Boolean) ?? [];
      const found = (await findGitRoots(folder)).map(async (root) =>
        (await namesIn(root)).map((name) => join(root, name)),
      );
      return (await Promise.all(found)).flat();
    },

    /** Those of the files that are staged as they lie there now, or as gone. */
    async stagedAsTheyAre(paths: readonly string[]): Promise<StagedFiles> {
      const staged = new Map<string, readonly string[]>();
      for (const [root, names] of await byRepository(paths)) {
        const namesIn = async (...args: string[]) =>
          new Set((await ask(root, "diff", "--name-only", "-z", "--no-renames", ...args))?.split("\0"));
        const inIndex = await namesIn("--cached");
        if (!names.some((name) => inIndex.has(name))) continue;
        const [changedSince, removed] = [await namesIn(), await namesIn("--cached", "--diff-filter=D")];
        const own: string[] = [];
        for (const name of names) {
          if (!inIndex.has(name) || changedSince.has(name)) continue;
          const isThere = await lstat(join(root, name)).then(
            () => true,
            () => false,
          );
          if (removed.has(name) !== isThere) own.push(name);
        }
        staged.set(root, own);
      }
      return staged;
    },

    async unstage(staged: StagedFiles): Promise<void> {
      for (const [root, names] of staged) {
        for (let start = 0; start < names.length; start += NAMES_AT_ONCE) {
          const result = await run(root, ["reset", "-q", "--", ...names.slice(start, start + NAMES_AT_ONCE)]);
          if (result && !result.ok) throw new Error(result.stderr.trim());
        }
      }
    },
  };
}

/** Whether HEAD stands elsewhere than before them, and not only because of commits. */
function hasMoved(log: readonly HeadEntry[], isTheirs: (entry: HeadEntry) => boolean): boolean {
  const first = log.findLastIndex(isTheirs);
  const isCheckout = ({ what }: HeadEntry) => what.startsWith("checkout");
  // "git stash" also resets to where HEAD stands already.
  const moves = log
    .slice(0, first + 1)
    .filter((entry, place) => MOVED.test(entry.what) && (isCheckout(entry) || entry.commit !== log[place + 1]?.commit));
  if (!moves.some(isTheirs)) return false;
  const branches = moves.flatMap(({ what }) => /moving from (\S+) to (\S+)/.exec(what)?.slice(1) ?? []);
  if (branches[1] !== branches.at(-2)) return true;
  return !moves.every(isCheckout) && moves[0]!.commit !== log[first + 1]?.commit;
}
