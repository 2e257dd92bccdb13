import type { AgentRuntime } from "../../sessions";
import type { SDKMessage } from "./agent-message";
import type { AgentSessionRecord, PermissionMode } from "./agent-session";

export type { ReasoningCapability } from "../../reasoning";

/** What a page sends for one turn. */
export interface AgentSendRequest {
  sessionId: string;
  userMessage: string;
  channelId?: string;
  modelId?: string;
  workspaceId?: string;
  agentRuntime?: AgentRuntime;
  /** Becomes the id of the user's message. */
  uuid?: string;
  startedAt?: number;
  permissionModeOverride?: PermissionMode;
  additionalDirectories?: string[];
  mentionedSkills?: string[];
  mentionedMcpServers?: string[];
  mentionedSessionIds?: string[];
}

/** A message for the turn that is running. */
export interface AgentQueueRequest {
  sessionId: string;
  userMessage: string;
  rawUserMessage?: string;
  uuid: string;
  interrupt: boolean;
  mentionedSkills?: string[];
  mentionedMcpServers?: string[];
  mentionedSessionIds?: string[];
}

export type RunInitiator = "user" | "automation" | "delegation" | "goal" | "external";
export type EndReason =
  "stopped_by_user" | "completed" | "max_turns" | "max_budget" | "max_tokens" | "error" | "unknown";

export interface AgentStreamEnvelope {
  sessionId: string;
  payload: AgentStreamPayload;
}

export type AgentStreamPayload =
  | {
      kind: "sdk_message";
      message: SDKMessage;
      contextUsage?: ContextUsageReading;
      runId?: string;
      startedAt?: number;
    }
  | { kind: "riziro_event"; event: RiziroEvent }
  | { kind: "run_complete"; completion: RunCompletion }
  | { kind: "run_error"; error: string }
  | { kind: "session_projection"; operation: "upsert"; session: AgentSessionRecord }
  | { kind: "session_projection"; operation: "delete"; sessionId: string }
  | { kind: "catalog_invalidation"; catalog: string; workspaceSlug: string | null; revision: number }
  | {
      kind: "session_deletion";
      requestId: string;
      revision: number;
      status: "pending" | "completed" | "failed";
      sessionId: string;
      title: string;
      error?: string;
    };

/** A notice of the host about a run; every feature adds its own types with their fields. */
export interface RiziroEvent {
  type: string;
  [field: string]: unknown;
}

export interface RetryAttempt {
  attempt: number;
  timestamp: number;
  reason: string;
  errorMessage: string;
  delaySeconds: number;
}

/** How asking a provider once more stands; the fields of the event "retry". */
export type RetryStatus =
  | { status: "starting"; attempt: number; maxAttempts: number; delaySeconds: number; reason: string }
  | { status: "attempt" | "failed"; attemptData: RetryAttempt }
  | { status: "cleared" };

export interface RunCompletion {
  sessionId: string;
  messages: SDKMessage[];
  /** "run" when `messages` are only this run's replies. */
  messagesScope?: "run";
  runId?: string;
  eventId?: string;
  stopReason?: string;
  outcomeStatus?: "completed" | "failed" | "stopped";
  persistence?: { status: "saved" | "pending" | "failed"; watermark?: number; error?: string };
  stoppedByUser: boolean;
  startedAt?: number;
  resultSubtype?: string;
  resultErrors?: string[];
  /** The turn has ended, but its background tasks go on. */
  backgroundTasksPending?: boolean;
  endReason?: EndReason;
  endReasonLabel?: string;
  initiator?: RunInitiator;
}

export interface ContextUsageReading {
  inputTokens: number;
  outputTokens?: number;
  cacheReadTokens?: number;
  cacheCreationTokens?: number;
  model?: string;
  contextWindow?: number;
  usageUpdatedAt?: number;
}

/** How a session's run stands when a page takes the session over. */
export interface RestoredStream {
  sessionId: string;
  active: boolean;
  hasTerminalEvent: boolean;
  contextWindow?: number;
  contextUpdatedAt?: number;
}

interface RunAnswer {
  requestId: string;
  sessionId?: string;
  runId?: string;
}

export interface PermissionResponse extends RunAnswer {
  behavior: "allow" | "deny";
  alwaysAllow: boolean;
}

export interface AskUserResponse extends RunAnswer {
  answers: Record<string, string>;
}

export interface ExitPlanModeResponse extends RunAnswer {
  action: "approve_auto" | "approve_edit" | "deny" | "feedback";
  feedback?: string;
}

export interface RuntimeCapabilities {
  runtime: AgentRuntime;
  available: boolean;
  supportsTaskOutput: boolean;
  supportsTaskStop: boolean;
  supportsRewind: boolean;
  supportsInterrupt: boolean;
  supportsQueuedMessage: boolean;
  supportsBackgroundWakeup: boolean;
  supportsNativeMcp: boolean;
  runtimeSupportsSubagents: boolean;
}

export interface TaskOutput {
  output: string;
  status?: string;
  summary?: string;
}

export interface KillProcessRequest {
  sessionId: string;
  pid: number;
  /** As the list of processes gave it: a process id may belong to another program by now. */
  startTime: number;
}
