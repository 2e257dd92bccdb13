/** A project: the files, Skills, servers and memory that its sessions share. */
export interface AgentWorkspace {
  id: string;
  name: string;
  /** Never changes; names the workspace in most requests. */
  slug: string;
  createdAt: number;
  updatedAt: number;
  type: string;
  /** Absent means "managed": the files live in the application's own folder. */
  storageMode?: "managed" | "project";
  rootPath?: string;
  /** The project's folder is lost. */
  degradedFromProject?: boolean;
  archived?: boolean;
  archivedAt?: number;
}

export type WorkspaceUpdate = Partial<Pick<AgentWorkspace, "name" | "archived">>;

/** Files for the folder of a session, each as base64 text. */
export interface SessionFileDrop {
  sessionId: string;
  /** Must be that of the session's workspace, if it is given. */
  workspaceSlug?: string;
  files: DroppedFile[];
  /** The new folder that an earlier part of the same drop has made there. */
  into?: string;
}

export interface WorkspaceFileDrop {
  workspaceSlug: string;
  files: DroppedFile[];
  into?: string;
}

export interface DroppedFile {
  filename: string;
  /** The folders in which it lay. Those of one drop come into a new folder, which has the name of the first. */
  folders?: string[];
  /** A text is base64. */
  data: string | Uint8Array;
  isExecutable?: boolean;
}

export interface SavedFile {
  /** Not the given one where that was taken. With the folders that were given. */
  filename: string;
  targetPath: string;
}

export interface ProjectWorkspaceResult {
  workspace: AgentWorkspace;
  created: boolean;
  warnings: string[];
}

/** Something beyond the project that its files ask for. */
export interface ProjectClaim {
  kind: "directory" | "file" | "command" | "preset" | "skill" | "mcp-server";
  /**
   * Exactly what is allowed, and shown: a real path, a whole command line or preset, a Skill with the hash of all that
   * it holds. Any other value is another claim.
   */
  value: string;
}

export interface ProjectClaimState extends ProjectClaim {
  /** Absent until the person has looked at it. */
  decision?: "allowed" | "refused";
}

export interface ProjectStatus {
  /** The workspace's folder is not where it was. */
  isAway: boolean;
  claims: ProjectClaimState[];
}

export interface WorktreeRepo {
  name: string;
  repoPath: string;
  worktreesPath: string;
  /** Lower comes first. */
  priority?: number;
}

export interface DailyTokenUsage {
  date: string;
  tokens: number;
}
