/**
 * What this desktop and a Core say to each other. Requests go over HTTP with a bearer token, what happens meanwhile comes over
 * one WebSocket.
 */
import type { AgentGoal } from "../goals";
import type { PendingRequests } from "../messages/types/agent-request";
import type { GoalProposal } from "../messages/types/goal";
import type { AgentStreamPayload, RunEvent } from "../messages/types/agent-run";
import type { PlanningChange, DuePlanningReminder } from "../messages/types/planning";
import type { CoreFamilyName } from "./families";

/** Both sides refuse another one. */
export const CORE_PROTOCOL_VERSION = 1;
export const OLDEST_CORE_VERSION = "0.1.0";
/** Every path stands under the Core's address. */
export const coreSocket = { path: "/ws", protocol: "riziro.v1" } as const;

/** The capability of a Core that may use clipboard, browser and previews also of desktops that were invited. */
export const LENDS_DESKTOP = "desktop.host.v1";
/** The capability of a Core that lets a turn with `readsOnly` change nothing, whatever its session allows. */
export const BINDS_TO_READING = "agent.reads_only.v1";
/** The capability of a Core that keeps logins to subscriptions, and renews them. */
export const SIGNS_IN_TO_CHANNELS = "channels.oauth";

export interface CoreIdentity {
  protocolVersion: number;
  version: string;
  coreId: string;
  capabilities: readonly string[];
  platform?: string;
  osId?: string;
}

/** `:id` is a session. What has no route of its own is an operation of its family. */
const coreRoutes = {
  identity: "GET /identity",
  /** The Core chooses what is left open. */
  createSession: "POST /sessions/configured",
  /** The one of a workspace in which nothing was said yet. */
  ensureSession: "POST /workspace-sessions",
  /** A file that belongs to no session stands under "/fs". */
  previewFile: "GET /sessions/:id/files/preview",
  renameFile: "POST /sessions/:id/files/rename",
  moveFile: "POST /sessions/:id/files/move",
  trashFile: "POST /sessions/:id/files/trash",
  sendMessage: "POST /sessions/:id/messages",
  messagePage: "GET /sessions/:id/messages/page",
  operation: "POST /:id/operations",
  /** For who has an invitation: it alone needs no token. */
  pair: "POST /connection/pair",
} as const;

export type CoreRoute = keyof typeof coreRoutes;

/** For `coreRoutes.operation`, whose answer is `{ result }`: one place for all that has to do with sessions, with chats … */
export const operationPlace = (family: CoreFamilyName): string => family.split("-")[0]!;

export interface CoreOperation {
  /** As the row of the message names it, else the message's own name. */
  operation: string;
  args?: readonly unknown[];
  /** Asked for again under the same one, it is done once. */
  operationId?: string;
  /** For what a Core guards. */
  profilePassword?: string;
}

/** How a Core refuses a question in a chat: it was certainly not taken on. */
export interface ChatRefusal {
  version: 1;
  disposition: "rejected";
  code: typeof REFUSES_CHAT;
  message?: string;
}
export const REFUSES_CHAT = "INVALID_CHAT_REQUEST";

// ——— The WebSocket. One JSON object for each frame. ———

/** Each carries an id of its own and is answered by one `command_result`. */
export type CoreCommand =
  | { type: "resume_agent_events"; cursor?: string | undefined }
  | { type: "register_desktop_host"; sessionIds: readonly string[] }
  | { type: "bind_desktop_host"; sessionId: string }
  | { type: "pending_requests" };

/** The answer to `pending_requests`, with what waits in all sessions. */
export interface CorePendingRequests extends PendingRequests {
  goalProposals?: GoalProposal[];
}

export type FrameToCore =
  (CoreCommand & { commandId: string }) | { type: "ping" } | { type: "desktop_host_response"; response: HostResponse };

export interface ResumeAnswer {
  requiresSnapshot: boolean;
  snapshot?: CoreSnapshot;
  /** When only that has changed beside what is told again. */
  chat?: CoreChatState;
  latestEventId?: string;
}

/** How everything stands, for who has missed too much. */
export interface CoreSnapshot {
  /** Events after this one are not in it. */
  cursor: string;
  /** The runs that go on, and the last one of each session. */
  runs: readonly CoreRun[];
  /** What waits for the person. */
  pending: readonly ({ sessionId: string } & PendingRequests)[];
  /** The last one of each session. */
  goals?: readonly AgentGoal[];
  chat?: CoreChatState;
}

export interface CoreChatState {
  /** The replies that are being written. */
  activeRuns: readonly { conversationId: string; runId: string }[];
}

export interface CoreRun {
  id: string;
  sessionRef: string;
  status: "queued" | "running" | "waiting" | "completed" | "failed" | "stopped";
  createdAt: number;
  startedAt?: number;
  /** Of the message that has begun it. */
  triggerId?: string;
  failureReason?: string;
}

export type CoreEvent =
  | { kind: "agent_event"; sessionId: string; payload: AgentStreamPayload | CoreRunEvent }
  /** `channel` is the name of the push, which begins with "chat:stream:". */
  | { kind: "chat_event"; conversationId: string; channel: string; payload: unknown }
  /** With `files`, only what lies in the workspaces has changed. */
  | { kind: "workspace_event"; files?: true }
  /** Who is signed in at the team account may have changed. */
  | { kind: "account_event" }
  | { kind: "automation_event"; payload?: { desktopTerminal?: AutomationEnd } }
  | { kind: "planning_event"; payload: CorePlanningEvent };

/** One of an automation's runs has ended. */
interface AutomationEnd {
  runId: string;
  automationName: string;
  status: "success" | "error" | "stopped";
}

type RunStart = Extract<RunEvent, { type: "external_run_started" }>;

/** What a Core says in words of its own. */
export interface CoreRunEvent {
  kind: "riziro_event";
  event:
    | ({ type: "runtime_started" } & Omit<RunStart, "type" | "source">)
    | { type: "runtime_idle" | "runtime_processes_changed" }
    | { type: "goal_state"; state: unknown };
}

/** A run of the Core needs something that only the person's desktop has. */
export interface HostRequest {
  coreId: string;
  sessionId: string;
  runId: string;
  requestId: string;
  operation: "clipboard.write" | "browser.invoke" | "browser.preview" | "preview.open" | "preview.inspect";
  payload: unknown;
}

export type HostResponse = Pick<HostRequest, "coreId" | "sessionId" | "runId" | "requestId"> &
  ({ ok: true; value: unknown } | { ok: false; error: string });

type CorePlanningEvent =
  | ({ type: "changed" } & PlanningChange)
  | { type: "reminders_due"; reminders: readonly DuePlanningReminder[] }
  /** What an agent has done to the plans. Each such change is told too, and nobody needs more. */
  | { type: "agent_operation"; operation: object };

/** `eventId` is the name of a run of the Core, a colon and a number that only grows. */
export type NumberedEvent = CoreEvent & { eventId: string; replay?: boolean; recovered?: boolean };

/** Some Cores call the id of the command that of a request. */
interface CommandResult {
  commandId?: string;
  requestId?: string;
  ok: boolean;
  data?: unknown;
  error?: string;
  code?: string;
}

export type FrameFromCore =
  | { kind: "pong" }
  | ({ kind: "command_result" } & CommandResult)
  | { kind: "host_request"; request: HostRequest }
  | NumberedEvent;

/** The address of a route: its method, and its path with the session or family in it. */
export function routeTo(route: CoreRoute, id = ""): { method: "GET" | "POST"; path: string } {
  const [method, path] = coreRoutes[route].split(" ") as ["GET" | "POST", string];
  const place = id || !path.includes("/files/") ? path : path.replace("/sessions/:id/files", "/fs");
  return { method, path: place.replace(":id", encodeURIComponent(id)) };
}
