import { push, request } from "./row";
import type {
  EnvironmentCheckResult,
  InstallerDownloadRequest,
  InstallerManifest,
  InstallerProgress,
  RuntimeStatus,
} from "./types/environment";
import type { DiffContents, GitChanges, GitFileRequest, GitWorktree } from "./types/git";

/** What this machine has for agents: programs, installers, and the state of git folders. */
export const environmentMessages = {
  "runtime:get-status": request<[], RuntimeStatus | null>().as("getRuntimeStatus"),
  "runtime:reinit": request<[], RuntimeStatus>().as("reinitRuntime"),
  "runtime:status-changed": push<[status: RuntimeStatus]>().as("onRuntimeStatusChanged"),

  "git:get-unstaged-changes": request<
    [dirPath: string, sessionPath?: string, workspaceFilesPath?: string, extraPaths?: string[], sessionId?: string],
    GitChanges
  >()
    .servedByCore("session")
    .as("getUnstagedChanges"),
  "git:revert-file": request<[input: GitFileRequest], void>().servedByCore("session").as("revertFile"),
  "git:get-diff-contents": request<[input: GitFileRequest & { baseRef?: string }], DiffContents | null>()
    .servedByCore("session")
    .as("getDiffContents"),
  "git:list-worktrees": request<[repoPath: string, sessionId?: string], GitWorktree[]>()
    .servedByCore("session")
    .as("listWorktrees"),
  "git:get-worktree-changes": request<[worktreePath: string, baseBranch?: string, sessionId?: string], GitChanges>()
    .servedByCore("session")
    .as("getWorktreeChanges"),

  "environment:check": request<[], EnvironmentCheckResult>().as("checkEnvironment"),

  "installer:manifest": request<[], InstallerManifest>().as("fetchInstallerManifest"),
  "installer:download": request<[req: InstallerDownloadRequest], { filePath: string; sha256: string }>().as(
    "downloadInstaller",
  ),
  "installer:cancel": request<[key: string]>().as("cancelInstallerDownload"),
  "installer:launch": request<[filePath: string]>().as("launchInstaller"),
  "installer:progress": push<[progress: InstallerProgress]>().as("onInstallerProgress"),
};
