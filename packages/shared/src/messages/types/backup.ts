import type { AgentWorkspace } from "./workspace";

export type BackupMode = "personal" | "share";
export type BackupComponent = "sessions" | "skills" | "mcp" | "channels" | "chattools";

export interface BackupExportOptions {
  mode: BackupMode;
  components: BackupComponent[];
  sessionIds?: string[];
  outputPath: string;
  passphrase?: string;
  /** A personal backup has all that lies in the folders of projects, unless this says otherwise. */
  leavesOutProjectFiles?: boolean;
  drafts?: PackedDrafts;
  /** Names the export for its progress, and to cancel it. */
  taskId?: string;
  workspaceSelections?: {
    workspaceId: string;
    skillSlugs?: string[];
    mcpServerNames?: string[];
    leavesOutSessions?: boolean;
  }[];
}

/** What was written and not sent, by the ids of conversations and sessions. */
export type PackedDrafts = Record<"chat" | "agent", Record<string, string>>;

export type BackupExportResult =
  | {
      success: true;
      filePath: string;
      bytes: number;
      entries: number;
      encrypted: boolean;
      warnings?: string[];
      excluded?: { workspaceId: string; workspaceName: string; workspaceSlug: string; reason: string }[];
    }
  | { success: false; filePath: ""; cancelled: true };

export interface BackupProgress {
  taskId?: string;
  phase: "preparing" | "packing" | "finalizing" | "encrypting";
  percent: number;
  bytesWritten: number;
  totalBytes: number;
}

export interface ShareExportPreview {
  workspaces: {
    workspace: AgentWorkspace;
    skills: { slug: string; name: string; enabled: boolean }[];
    mcpServers: { name: string; enabled: boolean; type: string }[];
  }[];
  agentSessionCount: number;
  chatConversationCount: number;
}

/** The description that lies in every package. */
export interface BackupManifest {
  mode: BackupMode;
  version: string;
  components: BackupComponent[];
  exportedAt: number;
  sourcePlatform: string;
  sourceArch: string;
  sourceHomeDir: string;
  workspaceId?: string;
  workspaceName?: string;
  workspaceSlug?: string;
  workspaces?: {
    workspaceId: string;
    workspaceName: string;
    workspaceSlug: string;
    /** The workspace is a folder of the person's, and may come without its files. */
    isProject?: boolean | undefined;
    skillSlugs: "all" | string[];
    mcpServerNames: "all" | string[];
  }[];
  runtimeArtifacts?: unknown;
  personal?: { sections: string[]; blobCount: number; blobBytes: number; missingBlobs: unknown };
}

export interface BackupImportPreview {
  manifest: BackupManifest;
  agentSessionCount: number;
  chatConversationCount: number;
  crossPlatform: boolean;
  pathCheckResults: { path: string; exists: boolean; suggested?: string }[];
  /** Where the package lies unpacked until the import ends or is cancelled. */
  tempDir: string;
  /** Where the folders of its projects will lie, as far as they become workspaces of their own. Absent without any. */
  projectsFolder?: string;
  personal?: {
    available: boolean;
    sections: string[];
    /** What of the person's here the package's takes the place of. */
    replaces: string[];
    blobCount: number;
    blobBytes: number;
    missingBlobs: unknown;
    warnings: string[];
  };
  skillNames?: string[];
  hasMcp?: boolean;
  workspaces?: {
    workspaceSlug: string;
    workspaceName: string;
    skillNames: string[];
    mcpServerNames: string[];
    existsLocally: boolean;
    localWorkspaceId?: string;
    /** The workspace's own name, unless that is taken here. */
    freeName: string;
    /** The package has the files of the workspace's project with it. */
    bringsProject: boolean;
    /** The workspaces here that have a Skill or MCP server of the same name. */
    conflictsWith: string[];
  }[];
  /** Into which a packed one can be merged. */
  localWorkspaces: { id: string; name: string }[];
}

export interface BackupImportOptions {
  tempDir: string;
  manifest: BackupManifest;
  /** The new place of an attached path; null drops it. */
  pathMappings: Record<string, string | null>;
  /** Anything else keeps what is here already. */
  conflictResolution?: string;
  workspaceMappings?: {
    sourceSlug: string;
    action: "skip" | "merge" | "create";
    targetWorkspaceId?: string;
    newWorkspaceName?: string;
  }[];
  targetWorkspaceId?: string;
  createNewWorkspace?: boolean;
  newWorkspaceName?: string;
}

export interface BackupImportResult {
  success: boolean;
  /** Nothing was done: by their slugs in the package, these new workspaces need another name. It stays open for that. */
  nameTakenFor?: string[];
  warnings?: string[];
  restored?: string[];
  /** What was here before has been kept. */
  hasReplaced?: true;
}
