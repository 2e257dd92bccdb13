import { push, request } from "./row";

export const environmentMessages = {
  "runtime:get-status": request().as("getRuntimeStatus"),
  "runtime:reinit": request().as("reinitRuntime"),

  "git:get-repo-status": request<[dirPath: string]>().as("getGitRepoStatus"),
  "git:get-unstaged-changes":
    request<
      [dirPath: string, sessionPath?: string, workspaceFilesPath?: string, extraPaths?: string[], sessionId?: string]
    >().as("getUnstagedChanges"),
  "git:get-file-diff": request<[input: unknown]>().as("getFileDiff"),
  "git:get-untracked-content": request<[input: unknown]>().as("getUntrackedContent"),
  "git:revert-file": request<[input: unknown]>().as("revertFile"),
  "git:get-diff-contents": request<[input: unknown]>().as("getDiffContents"),
  "git:list-worktrees": request<[repoPath: string, sessionId?: string]>().as("listWorktrees"),
  "git:get-worktree-changes":
    request<[worktreePath: string, baseBranch?: string, sessionId?: string]>().as("getWorktreeChanges"),
  "git:invalidate-diff-cache": request<[changedPath?: string]>().as("invalidateGitDiffCache"),

  "environment:check": request().as("checkEnvironment"),

  "installer:manifest": request().as("fetchInstallerManifest"),
  "installer:download": request<[req: unknown]>().as("downloadInstaller"),
  "installer:cancel": request<[key: string]>().as("cancelInstallerDownload"),
  "installer:launch": request<[filePath: string]>().as("launchInstaller"),
  "installer:progress": push<[payload: unknown]>().as("onInstallerProgress"),
};
