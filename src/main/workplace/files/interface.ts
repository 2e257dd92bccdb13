import type { FileAccess, WorktreeRepo } from "@riziro/shared/messages";

export interface LocalFile {
  bytes: Uint8Array;
  name: string;
}

export interface LocalPicture extends LocalFile {
  mediaType: string;
}

export interface AttachedPaths {
  directories: string[];
  files: string[];
}

/** Good for one request: links may lead elsewhere by the next. */
export interface ReachCheck {
  /** Neither the system's own, nor a key or sign-in. */
  isSafe(real: string): boolean;
  /** Safe, and inside a root. */
  holds(real: string): boolean;
  /** The real path of what a page has sent, when it holds that. */
  realInside(path: unknown): Promise<string | undefined>;
}

/** Which of the person's files a session, or a page on its behalf, may reach. */
/** `path` is real. A command may write anywhere in its folder. */
export type PersonListener = (path: string, isCommand?: boolean) => void;

export interface Files {
  /**
   * What is attached to the session, then to its workspace. What a project names and nobody has approved is not among
   * them.
   */
  attachedTo(sessionId: string): AttachedPaths;
  /** Where a session works: its working folder, its own folder, the shared files, the attached folders. */
  foldersInReach(sessionId: string): string[];
  /**
   * The real path, when the person may be shown what lies there; it need not exist. Agents save things anywhere, so only
   * the system's own, keys and sign-ins are refused. Go on with the answer, not with the given path.
   */
  shownPath(path: string): Promise<string | undefined>;
  /** As `shownPath`, where this session or workspace may also change things, and agents may look by themselves. */
  pathInReach(path: string, access?: FileAccess): Promise<string | undefined>;
  /**
   * The real path of what a text names, for a page that shows it: relative paths are looked for where the session
   * works. Undefined for what does not exist or may not be shown.
   */
  locate(path: unknown, access?: unknown): Promise<string | undefined>;
  /** The folder of work around a real path: a project, an attached folder, one session's files; else just its own. */
  workFolderOf(real: string): Promise<string>;
  /** Answers, for a moment, whether a real path is neither the system's own nor a key or sign-in. */
  safetyCheck(): Promise<(real: string) => boolean>;
  /** Answers, for a moment, whether a real path belongs to Riziro's or Git's own data, which nobody else may change. */
  keptCheck(): Promise<(real: string) => boolean>;
  /** Where agents work, and the repositories that the workspace lists. */
  repositoryReach(access: FileAccess): Promise<ReachCheck>;

  /** A picture that an agent names. Fails, in words for the model, for what its session may not read. */
  readPicture(path: string, session: { sessionId: string; cwd: string }): Promise<LocalPicture>;
  /** Any file that an agent hands out. Fails as the reading of a picture does. */
  readFile(path: string, session: { sessionId: string; cwd: string }): Promise<LocalFile>;

  /** A page shows the session's files, and those of these real folders: it is told from now on when they change. */
  follow(access: unknown, ...folders: string[]): Promise<void>;
  /** A page shows what git says of the files in this real folder: it is told when a commit or checkout changes that. */
  followRepository(workTree: string): void;
  /** Hears at once of every change that is noticed, by its real path, for as long as the host lives. */
  onChanged(listener: (path: string) => void): void;

  /** Hears when the person saves, renames, moves or removes something here, or runs a command in a terminal. */
  onPersonWrites(listener: PersonListener): void;
  tellPersonWrites: PersonListener;

  /** Where a workspace's repositories with worktrees are. */
  worktreeSourcesOf(workspaceSlug: string): { attachedDirectories: string[]; worktreeRepos: WorktreeRepo[] };
}
