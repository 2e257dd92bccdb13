import type { PersistenceReceipt, StoredAgentSession } from "@riziro/session-store/sessions";
import type { WorkspaceStorage } from "@riziro/session-store/workspaces";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentWorkspace, SDKMessagePage, SDKMessagePageRequest } from "@riziro/shared/messages";
import type { PermissionMode } from "@riziro/shared/permissions";
import type { AgentRuntime } from "@riziro/shared/sessions";

export type { StoredAgentSession };

/** Workspaces, their agent sessions, and all that a session keeps on the disk. */
export interface Sessions {
  listWorkspaces(): readonly AgentWorkspace[];
  getWorkspace(id: string): AgentWorkspace | undefined;
  /** Where a workspace keeps its presets and the like; undefined when no workspace has this slug. */
  workspaceConfigDir(slug: string): string | undefined;

  /** With its runtime fields, so never for a page. Undefined also for a session that waits for its deletion. */
  getSession(id: string): StoredAgentSession | undefined;
  isBeingDeleted(sessionId: string): boolean;
  /** Latest change first. */
  listSessions(includeArchived?: boolean): StoredAgentSession[];
  createSession(input?: NewSession): StoredAgentSession;
  /** Raises the revision, and shows every window the new record. Throws for an unknown session. */
  updateSession(id: string, patch: SessionPatch, options?: UpdateOptions): StoredAgentSession;
  /** The most that a delegated session may be allowed; undefined for every other session. */
  permissionCapOf(id: string): PermissionMode | undefined;

  /** Where a session works. Nothing is created. */
  foldersOf(id: string): SessionFolders;
  /** The same, and all of them exist when this returns. */
  prepareFolders(id: string): SessionFolders;

  /** Stored when this returns. A user's message locks the runtime; what comes for a deleted session is dropped. */
  appendMessages(id: string, messages: readonly SDKMessage[]): void;
  /** The same, but what the disk refuses is kept and tried again, in order. The receipt tells when it is safe. */
  enqueueMessages(id: string, messages: readonly SDKMessage[]): PersistenceReceipt;
  /** In the place of all that the log holds, at once or not at all. Only while no turn runs. */
  replaceMessages(id: string, messages: readonly SDKMessage[]): Promise<void>;
  /** The whole log, with long texts put back. It costs what the history holds: take a page where that will do. */
  readMessages(id: string): Promise<SDKMessage[]>;
  /** Costs what it holds. Long texts stay cut. */
  readPage(id: string, request: SDKMessagePageRequest): Promise<SDKMessagePage>;
}

export interface NewSession {
  title?: string | undefined;
  workspaceId?: string | undefined;
  channelId?: string | undefined;
  modelId?: string | undefined;
  agentRuntime?: AgentRuntime | undefined;
  presetId?: string | undefined;
  draft?: boolean;
}

/** A field that is named as undefined is removed. */
export type SessionPatch = {
  [Field in Exclude<keyof StoredAgentSession, "id" | "revision" | "createdAt" | "updatedAt">]?:
    StoredAgentSession[Field] | undefined;
};

export interface UpdateOptions {
  /** False keeps the session's place in the lists. */
  touchUpdatedAt?: boolean;
  /** Refuses when the record has changed since somebody saw this revision. */
  expectedRevision?: number | undefined;
}

export interface SessionFolders {
  workspace: AgentWorkspace;
  workspaceStorage: WorkspaceStorage;
  /** Where the agent's commands run. */
  cwd: string;
  /** The session's own folder, which goes with it. In a managed workspace it is the working folder too. */
  storageDir: string;
  contextDir: string;
  plansDir: string;
  errorsLogPath: string;
  /** `contextDir` as seen from `cwd`. */
  plansDirectory: string;
  workspaceRoot: string;
  /** What the sessions of the workspace share. */
  workspaceFilesDir: string;
  /** Where the runtimes keep their own files: those of all sessions, and pi's of this one. */
  stateDirectories: { runtime: string; piSession: string };
}

/** What sessions need of whoever runs their turns. */
export interface SessionRuns {
  isRunning(sessionId: string): boolean;
  /** Ends the session's run, waits for its end, and drops all that is held for it: the session is being deleted. */
  release(sessionId: string): Promise<void>;
  /** "failed" is followed by "saved" when the disk takes the messages after all. */
  persistenceChanged(sessionId: string, status: "pending" | "saved" | "failed", message?: string): void;
}
