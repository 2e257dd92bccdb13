import type { AgentRuntime } from "../../sessions";

export type RewindMode = "conversation" | "files" | "both";
export type RewindTarget =
  | { kind: "session-start" }
  | { kind: "message"; messageUuid: string }
  | { kind: "before-turn" | "after-turn"; turnId: string };

/** What a session looked like; a rewind planned for another state is refused. */
export interface SessionRevision {
  session: string;
  files: number;
  state: number;
}

export interface RewindRequest {
  sessionId: string;
  mode: RewindMode;
  target: RewindTarget;
  expectedRevision?: SessionRevision;
}

export interface RewindRefineRequest {
  sessionId: string;
  previousPlanId: string;
  excludedItemIds: string[];
}

export interface RewindExecuteRequest {
  sessionId: string;
  planId: string;
  expectedRevision: SessionRevision;
}

export interface RewindUndoRequest {
  sessionId: string;
  recoveryId: string;
  expectedRevision: SessionRevision;
}

export interface RewindPlan {
  protocolVersion: 1;
  planId: string;
  sessionId: string;
  mode: RewindMode;
  target: RewindTarget;
  runtime: AgentRuntime;
  createdAt: number;
  revision: SessionRevision;
  turnId?: string;
  capability: RewindCapability;
  conversation?: {
    keepThroughMessageUuid?: string;
    turnId?: string;
    removedMessageUuids: string[];
    nativeResume: { kind: AgentRuntime; resumeAt: string };
  };
  files?: RewindPlanItem[];
  shadowTurns?: string[];
}

export interface RewindPlanItem {
  itemId: string;
  path: string;
  rootId?: string;
  relativePath?: string;
  action: "restore" | "delete" | "keep";
  currentRevision?: string;
  targetRevision?: string;
  currentBackupRef?: string;
  targetBackupRef?: string;
  evidence: string;
  reason?: string;
}

export interface RewindCapability {
  runtime: AgentRuntime;
  supportsConversation: boolean;
  supportsFiles: boolean;
  supportsBoth: boolean;
  supportsUndo: boolean;
  supportsRefine: boolean;
  supportsSubmission: boolean;
  /** Why a mode is not available, for the user. */
  reasons: Partial<Record<RewindMode, string>>;
}

export interface RewindResult {
  sessionId: string;
  planId: string;
  /** Anything but "committed" means that the rewind did not complete. */
  status: string;
  mode: RewindMode;
  recoveryId?: string;
  conversation?: unknown;
  files?: { restored: string[]; deleted: string[]; conflicts: string[] };
}

export interface RewindUndoResult {
  status: "committed";
  sessionId: string;
  planId: string;
  recoveryId: string;
  revision: SessionRevision;
  mode: RewindMode;
}

export interface RewindRecoverySummary {
  recoveryId: string;
  summary: string;
  createdAt: number;
  undoable: boolean;
}

export interface SubmitAfterRewindRequest {
  sessionId: string;
  planId: string;
  recoveryId: string;
  requestId: string;
  submissionId: string;
  draftId: string;
  editedText?: string;
  channelId?: string;
  modelId?: string;
}

export interface SubmitAfterRewindResult {
  status: string;
  submissionId: string;
  planId: string;
  error?: { code: string; message: string };
}
