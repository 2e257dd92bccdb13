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

export interface ProjectWorkspaceResult {
  workspace: AgentWorkspace;
  created: boolean;
  warnings: string[];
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
