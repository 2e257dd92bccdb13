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
  /** Repositories in which git has not answered: nothing is known of them. */
  failures?: { gitRoot: string; reason: string }[];
}

export interface GitChangedFile {
  filePath: string;
  status: "modified" | "deleted" | "untracked";
  additions: number;
  deletions: number;
  gitRoot: string;
  /** The last commit lacks it. */
  isNew?: boolean;
  renamedFrom?: string;
  /** The disk finds it under both names, which differ only in case. */
  hasOnlyNewCase?: true;
  /** A merge has left both sides in it. */
  isConflicted?: boolean;
  /** It is at another commit. What has changed in it is listed by itself. */
  isSubmodule?: true;
  /** Of a worktree's: what of it is in no commit yet. */
  uncommitted?: GitChangedFile;
}

export interface DiffContents {
  oldContent: string;
  newContent: string;
  /** Why both are empty. "encoding" and "line-ends": the same words in other bytes. */
  omitted?: "binary" | "too-large" | "encoding" | "line-ends";
  /** Of an omitted one: it has been deleted. */
  isGone?: true;
}

export interface GitWorktree {
  path: string;
  branch: string;
  head: string;
  isMain: boolean;
  name: string;
}
