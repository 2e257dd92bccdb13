import type { AgentSessionRecord } from "../../sessions";

export type { PermissionMode } from "../../permissions";
export type { AgentSessionRecord };

/** How much the archives hold. */
export interface ArchivedCounts {
  conversations: number;
  agentSessions: number;
}

export interface AgentSessionSearchHit {
  sessionId: string;
  sessionTitle: string;
  messageId: string;
  role: "user" | "assistant" | "tool" | "status";
  snippet: string;
  /** Where the match begins in the snippet. */
  matchStart: number;
  matchLength: number;
  archived: boolean;
}

export interface AgentSessionReferenceQuery {
  workspaceId: string;
  query?: string;
  limit?: number;
  excludeSessionId?: string;
}

export interface AgentSessionReferenceHit {
  sessionId: string;
  title: string;
  updatedAt: number;
  matchSource: "recent" | "title" | "message";
  snippet?: string;
}

export interface AgentHandoff {
  session: AgentSessionRecord;
  fromSessionId: string;
  handoffPath: string;
  handoffDir: string;
  handoffSource: "agent" | "transcript";
}

export interface AgentForkRequest {
  sessionId: string;
  upToMessageUuid?: string;
  modelId?: string;
  explorationSourceLabel?: string;
}
