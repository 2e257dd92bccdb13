/**
 * For each kind of watched folder: where not to look, and what a change means. Paths begin below that folder; an empty one
 * says that anything may have changed.
 */
import { isSessionState } from "../reach";
import { SKIPPED_FILES, SKIPPED_FOLDERS } from "../skipped-names";

type Meaning = "files" | "capabilities" | "configuration" | "nothing";

export interface ChangeRules {
  logTag: string;
  skipsFolder(path: string): boolean;
  meaningOf(path: string): Meaning;
  /** The folder whose files a change here is about, when it lies elsewhere. */
  standsFor?: string;
}

const lastStepOf = (path: string) => path.slice(path.lastIndexOf("/") + 1);

/** A folder that people and agents work in. */
export const workRules: ChangeRules = {
  logTag: "[附加目录监听]",
  skipsFolder: (path) => SKIPPED_FOLDERS.has(lastStepOf(path)),
  meaningOf: (path) => (SKIPPED_FILES.has(lastStepOf(path)) ? "nothing" : "files"),
};

/**
 * Where a repository keeps its own data, which may be far from its files. A commit, checkout or reset changes these, and
 * so does a worktree that comes, goes or turns to another branch.
 */
export const repositoryRules = (workTree: string): ChangeRules => ({
  logTag: "[Git 监听]",
  skipsFolder: (path) => !/^worktrees(\/[^/]+)?$/.test(path),
  meaningOf: (path) => (/^(index|HEAD|ORIG_HEAD|worktrees(\/[^/]+(\/HEAD)?)?)?$/.test(path) ? "files" : "nothing"),
  standsFor: workTree,
});

/** The folder of a session in a project, where its log grows with every message. */
export const sessionRules: ChangeRules = {
  ...workRules,
  meaningOf: (path) => (isSessionState(path.split("/")[0]!) ? "nothing" : workRules.meaningOf(path)),
};

/** One workspace's configuration. Sessions can be thousands: each is watched only while somebody looks at it. */
export const projectRules: ChangeRules = {
  logTag: "[项目监听]",
  skipsFolder: (path) =>
    /^(sessions$|blobs$|shadow|runtime-skills$|\.)/.test(path) || SKIPPED_FOLDERS.has(lastStepOf(path)),
  meaningOf(path) {
    if (["", "config.json"].includes(path)) return "configuration";
    // A checkout takes it away, and git no longer ignores what it named.
    if (path === ".gitignore") return "files";
    // A new folder may have been filled before it was watched, and then only it is heard of.
    if (/^(mcp(\.local)?\.json$|skills(\/|$)|presets(\/.*\.json)?$)/.test(path)) return "capabilities";
    return path.startsWith("workspace-files/") ? workRules.meaningOf(path) : "nothing";
  },
};

const inWorkspace = (path: string) => path.split("/").slice(1).join("/");

/** The folder of all managed workspaces. */
export const managedRules: ChangeRules = {
  logTag: "[工作区监听]",
  skipsFolder: (path) => path.startsWith(".") || projectRules.skipsFolder(inWorkspace(path)),
  meaningOf: (path) =>
    path.startsWith(".") || (path && ["", "config.json"].includes(inWorkspace(path)))
      ? "nothing"
      : projectRules.meaningOf(inWorkspace(path)),
};
