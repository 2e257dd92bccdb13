/** A workspace's "config.json". In a project it arrives by clone or pull, so what it names outside waits for approval. */
import { readFileSync, statSync } from "node:fs";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { atomicWriteFileSync, errorCode, isWithin, realpathSync, resolveInside } from "@riziro/storage/files";
import { assertWorkspaceThere } from "@riziro/storage/workspaces";
import { isRecord } from "@riziro/shared";
import type { AgentWorkspace, WorktreeRepo } from "@riziro/shared/messages";
import { withoutMark } from "@riziro/shared/text-encoding";
import type { FilesPorts, OutsidePath } from "./ports";

export type WorkspaceConfigs = ReturnType<typeof createWorkspaceConfigs>;
/**
 * The lists whose entries are plain paths. The repos are not among them, since their entries are
 * records.
 */
export type PathList = keyof typeof KIND_OF;

interface WorkspaceConfig {
  attachedDirectories: string[];
  attachedFiles: string[];
  worktreeRepos: WorktreeRepo[];
}

export const KIND_OF = { attachedDirectories: "directory", attachedFiles: "file" } as const;
const MAX_BYTES = 1024 * 1024;
const LONGEST_PATH = 1024;
/** Behind a link, ".." leads to one place for the system and to another for whoever only reads the path. */
const UNCLEAR = /\0|[\\/]\.\.([\\/]|$)/;

/**
 * Refuses "/a/../b" but takes "/a/..b", where the dots only begin a name. Relative paths and those
 * over 1024 characters are refused too.
 */
const isPath = (value: unknown): value is string =>
  typeof value === "string" && isAbsolute(value) && value.length <= LONGEST_PATH && !UNCLEAR.test(value);

export const isWorktreeRepo = (value: unknown): value is WorktreeRepo =>
  isRecord(value) &&
  typeof value.name === "string" &&
  isPath(value.repoPath) &&
  typeof value.worktreesPath === "string";

/**
 * One bad entry costs only itself; a value that is not an array counts as an empty list.
 */
const listOf = <Item>(value: unknown, isItem: (item: unknown) => item is Item) =>
  Array.isArray(value) ? value.filter(isItem) : [];

/** What is not there yet may lie behind a link all the same. */
export function canonicalPath(given: string): string {
  const path = resolve(given);
  try {
    // Throws when the path does not exist, which leads to the step below.
    return realpathSync(path);
  } catch {
    // Peels off the last name until a parent exists, then puts the names back. If "/a" links to
    // "/b" and "/a/x/y" is missing, the answer is "/b/x/y". A root is its own parent, which ends
    // the recursion.
    return dirname(path) === path ? path : join(canonicalPath(dirname(path)), basename(path));
  }
}

export function createWorkspaceConfigs({ storageOf, approvals }: FilesPorts) {
  function pathOf(workspace: AgentWorkspace): string {
    const { rootPath, configDir } = storageOf(workspace);
    return resolveInside(rootPath, join(configDir, "config.json"));
  }

  // Gives the whole record, with members unknown here, so that write can put them back. Its errors
  // are swallowed by named but pass through write, which therefore never replaces a file it could
  // not read.
  function readStored(workspace: AgentWorkspace): Record<string, unknown> {
    try {
      const path = pathOf(workspace);
      const found = statSync(path);
      // The host would stand still for ever in front of a pipe.
      if (!found.isFile() || found.size > MAX_BYTES) throw new Error("不是普通的配置文件");
      const stored: unknown = JSON.parse(withoutMark(readFileSync(path, "utf8")));
      if (isRecord(stored)) return stored;
      throw new Error("不是 JSON 对象");
    } catch (error) {
      // No file yet is the same as an empty configuration; every other failure is an error.
      if (errorCode(error) === "ENOENT") return {};
      throw new Error(`工作区的 config.json 无法读取，已保持原样: ${(error as Error).message}`, { cause: error });
    }
  }

  /** All that the file names, approved or not. */
  function named(workspace: AgentWorkspace): WorkspaceConfig {
    let stored: Record<string, unknown> = {};
    try {
      stored = readStored(workspace);
    } catch {
      // The configuration names nothing then. Whoever wants to change it is told why.
    }
    return {
      attachedDirectories: listOf(stored.attachedDirectories, isPath),
      attachedFiles: listOf(stored.attachedFiles, isPath),
      worktreeRepos: listOf(stored.worktreeRepos, isWorktreeRepo),
    };
  }

  // Only a project's paths outside its root need approval: with the root "/p", "/p/lib" does not
  // and "/q" does. The value must be canonical, or a link inside the project could pass for a
  // place inside it.
  function needsApproval(workspace: AgentWorkspace, { value }: OutsidePath): boolean {
    const { mode, rootPath } = storageOf(workspace);
    return mode === "project" && !isWithin(rootPath, value);
  }

  // The path is resolved anew on each call, so a link that has come to lead elsewhere makes a
  // different claim from the one approved.
  function isOn(workspace: AgentWorkspace, kind: OutsidePath["kind"], path: string): boolean {
    const claim = { kind, value: canonicalPath(path) };
    return !needsApproval(workspace, claim) || approvals.isApproved(workspace, claim);
  }

  // What is not approved is left out without a word. The paths that remain are spelled as in the
  // file, so callers that compare them must make them canonical first.
  function read(workspace: AgentWorkspace): WorkspaceConfig {
    const { attachedDirectories, attachedFiles, worktreeRepos } = named(workspace);
    return {
      attachedDirectories: attachedDirectories.filter((path) => isOn(workspace, "directory", path)),
      attachedFiles: attachedFiles.filter((path) => isOn(workspace, "file", path)),
      worktreeRepos: worktreeRepos.filter(({ repoPath }) => isOn(workspace, "directory", repoPath)),
    };
  }

  /** Members that others have put there stay. */
  function write(workspace: AgentWorkspace, lists: Partial<WorkspaceConfig>): void {
    // Comes first, so that nothing is written for a workspace that is gone.
    assertWorkspaceThere(storageOf(workspace));
    const stored = readStored(workspace);
    // JSON.stringify drops members that are undefined, so an emptied list vanishes from the file.
    // Lists not passed in stay as they were.
    for (const [name, list] of Object.entries(lists)) stored[name] = list.length > 0 ? list : undefined;
    atomicWriteFileSync(pathOf(workspace), `${JSON.stringify(stored, null, 2)}\n`, 0o644);
  }

  /** What the person picks here, they have approved. */
  function approve(workspace: AgentWorkspace, claim: OutsidePath): void {
    if (needsApproval(workspace, claim)) approvals.approve(workspace, claim);
  }

  // Both sides are made canonical, so a repo named through a link counts as the same one. The rest
  // comes from named and not from read, or entries still waiting for approval would be lost at the
  // next write.
  const otherRepos = (workspace: AgentWorkspace, repoPath: string) =>
    named(workspace).worktreeRepos.filter((repo) => canonicalPath(repo.repoPath) !== canonicalPath(repoPath));
  const others = (workspace: AgentWorkspace, list: PathList, path: string) =>
    named(workspace)[list].filter((given) => canonicalPath(given) !== canonicalPath(path));

  return {
    read,
    // Includes what is already approved. Repos count as directories, and two spellings of one
    // place give a single claim.
    outsidePathsOf(workspace: AgentWorkspace): OutsidePath[] {
      const { attachedDirectories, attachedFiles, worktreeRepos } = named(workspace);
      const directories = [...attachedDirectories, ...worktreeRepos.map(({ repoPath }) => repoPath)];
      const claims = (kind: OutsidePath["kind"], paths: string[]) =>
        [...new Set(paths.map(canonicalPath))].map((value) => ({ kind, value }));
      return [...claims("directory", directories), ...claims("file", attachedFiles)].filter((claim) =>
        needsApproval(workspace, claim),
      );
    },
    attach(workspace: AgentWorkspace, list: PathList, real: string): void {
      // Attaching something again moves it to the end instead of listing it twice.
      write(workspace, { [list]: [...others(workspace, list, real), real] });
      // Follows the write, so a write that fails leaves no approval behind. The path is passed on
      // unchanged and must already be real, since isOn asks with the canonical one.
      approve(workspace, { kind: KIND_OF[list], value: real });
    },
    detach(workspace: AgentWorkspace, list: PathList, path: string): void {
      // Takes out every spelling that leads to the same place as the given path.
      write(workspace, { [list]: others(workspace, list, path) });
    },
    addRepo(workspace: AgentWorkspace, repo: WorktreeRepo): void {
      // A repo with the same place is replaced, so its new name and worktreesPath take effect. It
      // is stored as given, while the approval below gets the canonical path.
      write(workspace, { worktreeRepos: [...otherRepos(workspace, repo.repoPath), repo] });
      approve(workspace, { kind: "directory", value: canonicalPath(repo.repoPath) });
    },
    removeRepo(workspace: AgentWorkspace, repoPath: string): void {
      write(workspace, { worktreeRepos: otherRepos(workspace, repoPath) });
    },
  };
}
