/** Finds the person's repositories and asks git in them. All paths are real ones. */
import { lstat, readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isWithin, realpath } from "@riziro/storage/files";
import { sharedGitFolderOf, type Git, type GitRunResult } from "@riziro/storage/git";
import type { GitWorktree } from "@riziro/shared/messages";
import { parseWorktrees } from "./listings";

export type Repositories = ReturnType<typeof createRepositories>;

const TIME_LIMIT_MS = 10_000;
const SEARCH_DEPTH = 3;
const SEARCHED_FOLDERS = 500;

export const entryAt = (path: string) => lstat(path).catch(() => undefined);
/** What a project keeps of its conversations only looks like a repository, for `git clean` to pass over it. */
const isOurs = (folder: string) => /[\\/]\.riziro[\\/](sessions|blobs)$/.test(folder);
const isRoot = async (folder: string) => !isOurs(folder) && (await entryAt(join(folder, ".git"))) !== undefined;

export function createRepositories(findGit: () => Promise<Git | undefined>) {
  /** Undefined on a machine without git. */
  async function run(root: string, args: string[]): Promise<GitRunResult | undefined> {
    // The configuration may name another folder to work in, and a broken repository would send git to one further up.
    const env = { GIT_WORK_TREE: root, GIT_CEILING_DIRECTORIES: dirname(root) };
    return (await findGit())?.runIn(root, args, { timeoutMs: TIME_LIMIT_MS, env });
  }

  /** For questions to which "no" is an answer. */
  async function ask(root: string, ...args: string[]): Promise<string | undefined> {
    const result = await run(root, args);
    return result?.ok ? result.stdout : undefined;
  }

  async function findGitRoot(path: string): Promise<string | undefined> {
    if (await isRoot(path)) return path;
    return dirname(path) === path ? undefined : findGitRoot(dirname(path));
  }

  async function findRepositoriesBelow(start: string): Promise<string[]> {
    const roots: string[] = [];
    const folders = [{ folder: start, depth: 0 }];
    for (const { folder, depth } of folders) {
      const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
      if (entries.some(({ name }) => name === ".git")) roots.push(folder);
      else if (depth < SEARCH_DEPTH) {
        for (const entry of entries.filter((each) => each.isDirectory() && !/^(\.|node_modules$)/.test(each.name))) {
          if (folders.length < SEARCHED_FOLDERS) folders.push({ folder: join(folder, entry.name), depth: depth + 1 });
        }
      }
    }
    return roots;
  }

  /** Git would look into them under a configuration that nobody has read, so each is asked by itself. */
  async function withSubmodules(root: string): Promise<string[]> {
    if (!(await entryAt(join(root, ".gitmodules")))?.isFile()) return [root];
    const named = await ask(
      root,
      "config",
      "-z",
      "--file",
      ".gitmodules",
      "--get-regexp",
      String.raw`^submodule\..*\.path$`,
    );
    const roots = [root];
    for (const [, path] of named?.matchAll(/\.path\n([^\0]+)\0/g) ?? []) {
      const real = await realpath(join(root, path!)).catch(() => root);
      if (roots.includes(real) || !isWithin(root, real) || !(await isRoot(real))) continue;
      roots.push(...(await withSubmodules(real)));
    }
    return roots;
  }

  /** The repository that holds a folder, or else those that the folder holds. */
  async function findGitRoots(folder: string): Promise<string[]> {
    const holding = await findGitRoot(folder);
    return holding ? [holding] : findRepositoriesBelow(folder);
  }

  async function listWorktrees(folder: string): Promise<GitWorktree[]> {
    const root = await findGitRoot(folder);
    const listed = parseWorktrees((root && (await ask(root, "worktree", "list", "--porcelain"))) ?? "");
    const worktrees = await Promise.all(
      listed.map(async (worktree, index) => {
        const path = await realpath(worktree.path).catch(() => undefined);
        return path ? { ...worktree, path, isMain: index === 0, name: basename(path) } : [];
      }),
    );
    return worktrees.flat();
  }

  /** The one whose repository keeps what all its worktrees share. A submodule's lies elsewhere, and is followed by itself. */
  function sharingWorkTreeOf(root: string): string {
    const shared = sharedGitFolderOf(join(root, ".git"));
    return basename(shared) === ".git" ? dirname(shared) : root;
  }

  /** The worktree and the repository must both say so: either of them alone could name any folder. */
  async function mainWorktreeOf(root: string): Promise<string | undefined> {
    if (!(await entryAt(join(root, ".git")))?.isFile()) return undefined;
    const worktrees = await listWorktrees(root);
    return worktrees.some(({ path, isMain }) => path === root && !isMain)
      ? worktrees.find(({ isMain }) => isMain)?.path
      : undefined;
  }

  return { run, ask, findGitRoot, findGitRoots, withSubmodules, listWorktrees, sharingWorkTreeOf, mainWorktreeOf };
}
