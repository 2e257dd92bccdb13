import type { FileAccess } from "@riziro/shared/messages";

export interface AttachedPaths {
  directories: string[];
  files: string[];
}

/** Which of the person's files a session, or a page on its behalf, may reach. */
export interface Files {
  /** Those of the session, then those of its workspace. What a project names and nobody has approved is not among them. */
  attachedTo(sessionId: string): AttachedPaths;
  /** Where a session works: its working folder, its own folder, the shared files, the attached folders. */
  foldersInReach(sessionId: string): string[];
  /**
   * The real path, when a page may be shown what lies there on behalf of this session or workspace; it need not exist.
   * Undefined outside, and for keys and sign-ins. Go on with the answer, not with the given path.
   */
  readablePath(path: string, access?: FileAccess): Promise<string | undefined>;
}
