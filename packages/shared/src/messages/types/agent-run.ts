import type { AgentRuntime, DelegationStatus } from "../../sessions";
import type { SDKMessage } from "./agent-message";
import type { PlanModeEvent, RequestEventOnWire } from "./agent-request";
import type { AgentSessionRecord, PermissionMode } from "./agent-session";
import type { GoalProposal } from "./goal";
import type { ImageGenerationRecord } from "./picture";
import type { FilePreviewInspectionRequest, PreviewRequest } from "./preview";
import type { VisualizationRecord } from "./visualization";

export type { ReasoningCapability } from "../../reasoning";

/** What a page sends for one turn. */
export interface AgentSendRequest {
  sessionId: string;
  userMessage: string;
  /** As the person wrote it; stored and shown in place of `userMessage`. */
  rawUserMessage?: string;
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
export interface AgentJoinRequest extends AgentSendRequest {
  uuid: string;
  /** The turn breaks off its step to read it. */
  interrupt: boolean;
  /** The agent reads it after the step that it is at. Otherwise it may finish first. */
  steers?: boolean;
  /** Refused when that turn takes nothing more. Otherwise the message may begin another one. */
  beginsNone?: boolean;
}

/** What a child session has brought back to its parent. */
export interface TaskReturnReference {
  sessionId: string;
  title: string;
  status: DelegationStatus;
  summary: string;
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

/** A notice of the host about a run. */
export type RiziroEvent = RunEvent | RequestEventOnWire | PlanModeEvent | PreviewEvent | GoalProposalEvent;

/** An agent suggests a goal to the person, and its turn goes on. */
type GoalProposalEvent =
  { type: "goal_proposal"; proposal: GoalProposal } | { type: "goal_proposal_resolved"; proposalId: string };

/** An agent needs the page that shows its session. */
export type PreviewEvent =
  PreviewRequest | { type: "preview_inspection_requested"; request: FilePreviewInspectionRequest };

/** What the run's own course brings. */
export type RunEvent =
  /** The model is about to be asked. `source` is "goal", a headless caller's name, or "bridge" for a window's turn. */
  | ({
      type: "external_run_started";
      source: string;
      runId: string;
      startedAt: number;
      /** What it was asked with. */
      triggerId?: string;
    } & RunHeading)
  | ({ type: "retry" } & RetryStatus)
  | { type: "title_updated"; title: string }
  | { type: "context_window"; contextWindow: number }
  /** The log has not only grown: what a page holds of it is no longer true. */
  | { type: "history_rewritten" }
  /** The session's plan is another one now. */
  | { type: "task_graph_changed" }
  /** A picture that the agent has ordered has come further. */
  | { type: "image_generation_updated"; sessionId: string; record: ImageGenerationRecord }
  /** The agent has drawn something, or changed it. */
  | { type: "visualization_updated"; sessionId: string; record: VisualizationRecord }
  /** The end of what a command has printed whose call still waits for it. */
  | { type: "command_output"; toolUseId: string; output: string }
  /** What the person may want to send next. */
  | { type: "turn_suggestion"; suggestion: string }
  | ({ type: "session_persistence"; runId?: string; message?: string } & Omit<PersistenceState, "error">)
  /** Comes before `run_error` and `run_complete`, for those who need no messages. */
  | ({ type: "run_completed" } & RunHeading & CompletionFields)
  /** After an end with `backgroundTasksPending`: the same run goes on. */
  | { type: "run_resumed"; sessionId: string; resumedAt: number }
  /** The last word of a turn: the session takes a new one. */
  | { type: "run_idle"; sessionId: string };

interface RunHeading {
  sessionId: string;
  title?: string;
  workspaceId?: string;
  modelId?: string;
  initiator?: RunInitiator;
}

export interface PersistenceState {
  status: "saved" | "pending" | "failed";
  watermark?: number;
  error?: string;
}

export interface RetryAttempt {
  attempt: number;
  timestamp: number;
  reason: string;
  /** By which programs know the reason. */
  errorCode?: string;
  errorMessage: string;
  delaySeconds: number;
  environment?: { runtime: string; platform: string; model: string; workspace?: string };
  /** What the runtime's program has said of itself until then. */
  stderr?: string | undefined;
  stack?: string | undefined;
}

/** How asking a provider once more stands; the fields of the event "retry". */
export type RetryStatus =
  | { status: "starting"; attempt: number; maxAttempts: number; delaySeconds: number; reason: string }
  | { status: "attempt" | "failed"; attemptData: RetryAttempt }
  | { status: "cleared" };

export interface RunCompletion extends CompletionFields {
  sessionId: string;
  /** What this turn added to the session's log, never the whole history; of a long turn without its older steps. */
  messages: SDKMessage[];
  /** "run" when `messages` are only this run's. */
  messagesScope?: "run";
  initiator?: RunInitiator;
}

/** How a run ended. */
export interface CompletionFields {
  runId?: string;
  eventId?: string;
  stopReason?: string;
  outcomeStatus?: "completed" | "failed" | "stopped";
  persistence?: PersistenceState;
  stoppedByUser: boolean;
  startedAt?: number;
  resultSubtype?: string;
  resultErrors?: string[];
  /** By which programs know why it has failed. */
  errorCode?: string;
  /** The turn has ended, but its background tasks go on. */
  backgroundTasksPending?: boolean;
  endReason?: EndReason;
  endReasonLabel?: string;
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

export type BackgroundTaskStatus = "running" | "completed" | "failed" | "stopped";

export interface TaskOutputRequest {
  sessionId: string;
  taskId: string;
  /** Only so many of the last characters. */
  tail?: number;
}

export interface TaskOutput {
  output: string;
  /** Something came before `output`. */
  isTruncated: boolean;
  isComplete: boolean;
  status: BackgroundTaskStatus;
  summary?: string;
}

/** Something that a session's agent has started and that still runs, with all that it has started in turn. */
export interface SessionProcess {
  pid: number;
  startTime: number;
  command: string;
  /** Where it, or anything under it, listens. */
  ports: number[];
  /** The command is meant to go on, so no turn waits for it. */
  isService: boolean;
  /** Absent for what a command has merely left behind: of that the host has no output. */
  task?: { id: string; toolUseId: string; intent?: string | undefined };
}

export interface KillProcessRequest {
  sessionId: string;
  pid: number;
  /** As the list of processes gave it: a process id may belong to another program by now. */
  startTime: number;
}
