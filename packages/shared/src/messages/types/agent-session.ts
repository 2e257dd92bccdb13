import type { AgentSessionRecord } from "../../sessions";

export type { PermissionMode } from "../../permissions";
export type { AgentSessionRecord };

/** A prompt or the answer to it, for the overview of a session of which a page holds only a part. */
export interface AgentNavigationEntry {
  /** The uuid of the prompt, or of the answer's first message. */
  id: string;
  role: "user" | "assistant";
  /** The prompt was sent in the person's place: by an automation, another agent or a program. */
  isRelayed?: true;
  preview: string;
  /** The line of the log at which it begins. */
  index: number;
  model?: string;
}

export interface AgentSessionSearchHit {
  sessionId: string;
  sessionTitle: string;
  messageId: string;
  /** The line of the log that holds the message. */
  messageIndex?: number;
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

/** What the agent has made of a file that is there. */
export interface FileWriter {
  sessionId: string;
  /** Undefined when the session was deleted. */
  title: string | undefined;
}

export interface AgentFileChange {
  path: string;
  kind: "created" | "edited";
  at: number;
  /** Only commands have touched it, not the tools that write files. */
  isByCommand?: boolean;
}
