export interface GitRepoStatus {
  isRepo: boolean;
  branch: string | null;
  hasChanges: boolean;
  remoteUrl: string | null;
}

export interface GitFileRequest {
  dirPath: string;
  filePath: string;
  gitRoot?: string;
  sessionId?: string;
}

export interface GitChanges {
  isGitRepo: boolean;
  files: GitChangedFile[];
  untrackedFiles: { filePath: string; gitRoot: string }[];
  gitRootNames: string[];
}

export interface GitChangedFile {
  filePath: string;
  status: "modified" | "deleted" | "untracked";
  additions: number;
  deletions: number;
  gitRoot: string;
  source?: unknown;
}

export interface GitWorktree {
  path: string;
  branch: string;
  head: string;
  isMain: boolean;
  name: string;
}
