/** On whose behalf a page asks for a file: it decides which folders are in reach. */
export interface FileAccess {
  sessionId?: string;
  workspaceSlug?: string;
  /** Where a relative path may begin. */
  candidateBasePaths?: string[];
  /** Do not search widely for a file that is not where it should be. */
  preflight?: boolean;
}

export type PathDescription =
  | { kind: "missing" }
  | { kind: "denied" }
  /** The path is whole, whatever was asked for. */
  | { kind: "directory"; path: string }
  /**
   * The revision is another one whenever the file has changed. A moved one was found elsewhere, by its name. One outside
   * can be seen on behalf of this session, and not changed.
   */
  | { kind: "file"; path: string; isMoved?: true; isOutside?: true; revision: string; size: number };

export interface TextFile {
  content: string;
  /** Why the content is empty. */
  omitted?: "binary" | "too-large";
  /** A page may save a changed text. */
  isWritable?: true;
}

export interface DirectoryEntry {
  name: string;
  path: string;
  isDirectory: boolean;
  size?: number;
}

export interface FileCandidateRequest {
  sessionId: string;
  requestId: string;
  targetName: string;
  targetPath?: string;
  /** Anything but "deep" looks for one near hit. */
  mode: string;
  alreadyFound?: string[];
}

export interface FileCandidateResult {
  requestId: string;
  done: true;
  cancelled: boolean;
  candidate?: { path: string };
  candidates?: { path: string }[];
  error?: string;
}

export interface WorkspaceFileEntry {
  name: string;
  path: string;
  type: "file" | "dir";
  source: "session" | "workspace";
}

export interface WorkspaceFileSearchResult {
  entries: WorkspaceFileEntry[];
  total: number;
  sessionEntries: WorkspaceFileEntry[];
  workspaceEntries: WorkspaceFileEntry[];
}

/** A folder of this machine for a session of a Core, or for all of a workspace there. */
export interface FolderUploadRequest {
  to: { sessionId: string } | { workspaceSlug: string };
  /** The person chooses one unless it is given. */
  path?: string;
}

export interface UploadedFolder {
  /** On the Core. */
  path: string;
  leftOut: LeftOutFile[];
}

/** With "limit", the place at which reading ended: what follows it is left out too. */
export interface LeftOutFile {
  relativePath: string;
  reason: "secret" | "generated" | "too-large" | "unreadable" | "limit";
}

export interface SystemApplication {
  name: string;
  appPath?: string;
  iconDataUrl?: string;
}

/** Where one can begin to look at the files of a Core's machine. */
export interface CoreFileSystemOverview {
  platform: string;
  homePath: string;
  roots: string[];
}

export interface CoreDirectoryEntry {
  name: string;
  path: string;
  isDirectory: boolean;
}

export interface CoreDirectoryState {
  exists: boolean;
  isDirectory: boolean;
  empty?: boolean;
}

/** What would become of a new project folder on a Core. */
export interface CoreProjectPlan {
  targetPath: string;
  baseExists: boolean;
  baseIsDirectory: boolean;
  target: CoreDirectoryState;
}
