/** What a running turn asks of the person and waits for, and what they answer. */
import type { PermissionMode } from "../../permissions";

/** An answer names all three; otherwise it is not taken. */
export interface RequestIds {
  requestId: string;
  sessionId: string;
  runId: string;
}

interface WaitingRequest<Kind extends string> extends RequestIds {
  kind: Kind;
  /** The tool's arguments as the agent gave them. */
  toolInput: Record<string, unknown>;
  /** The call in the timeline. */
  toolUseId: string;
}

type DangerLevel = "safe" | "normal" | "dangerous";

export interface PermissionRequest extends WaitingRequest<"permission"> {
  toolName: string;
  /** When the tool runs one. */
  command?: string;
  /** Where the agent works. */
  cwd: string;
  /** One line about the call. */
  description: string;
  dangerLevel: DangerLevel;
  /** Why this call deserves a second look. */
  warning?: string;
  /** What "always allow" would cover from now on, in words. Absent when this call can only be allowed once. */
  alwaysAllows?: string;
  /** What the agent says that the call is for. */
  sdkDescription?: string;
}

interface UserQuestionOption {
  label: string;
  description?: string;
  /** Markdown. */
  preview?: string;
}

export interface UserQuestion {
  /** Markdown. It is also the key of its answer. */
  question: string;
  header?: string;
  options: UserQuestionOption[];
  multiSelect: boolean;
  /** Asks for a yes, which is the first option. Who says neither yes nor no has not answered. */
  isConsent?: boolean;
}

export interface AskUserRequest extends WaitingRequest<"question"> {
  questions: UserQuestion[];
}

export interface PlanAllowedPrompt {
  tool: string;
  prompt: string;
}

export interface ExitPlanModeRequest extends WaitingRequest<"plan"> {
  /** The permissions that the plan says it will need. */
  allowedPrompts: PlanAllowedPrompt[];
  /** Markdown: what the call carries, else the plan file that the turn wrote last. */
  plan?: string;
}

export type PersonRequest = PermissionRequest | AskUserRequest | ExitPlanModeRequest;
export type RequestKind = PersonRequest["kind"];
export type RequestOf<Kind extends RequestKind> = Extract<PersonRequest, { kind: Kind }>;

/** What can be said to each kind. */
export interface AnswerTo {
  permission: { behavior: "allow" | "deny"; alwaysAllow: boolean };
  question: {
    /** By question, in the words of `answerToQuestion`. */
    answers: Record<string, string>;
  };
  plan: {
    action: "approve_auto" | "approve_edit" | "deny" | "feedback";
    /** For "feedback". */
    feedback?: string;
  };
}
export type PersonAnswer = { [Kind in RequestKind]: { kind: Kind } & RequestIds & AnswerTo[Kind] }[RequestKind];

/** What waits in all sessions, for pages, phones and Cores. Each list is in the order of asking. */
export interface PendingRequests {
  permissions: PermissionRequest[];
  askUsers: AskUserRequest[];
  exitPlans: ExitPlanModeRequest[];
}

/** Every request is settled once, however it ended: by an answer, a stop or a change of mode. */
export type RequestEvent =
  | { type: "asked"; request: PersonRequest }
  | { type: "settled"; kind: RequestKind; requestId: string; behavior: "allow" | "deny" };

/** The same for pages, phones and Cores. */
export type RequestEventOnWire =
  | { type: "permission_request"; request: PermissionRequest }
  | { type: "permission_resolved"; requestId: string; behavior: "allow" | "deny" }
  | { type: "ask_user_request"; request: AskUserRequest }
  | { type: "ask_user_resolved"; requestId: string }
  | { type: "exit_plan_mode_request"; request: ExitPlanModeRequest }
  | { type: "exit_plan_mode_resolved"; requestId: string };

export type PlanModeEvent =
  | { type: "enter_plan_mode"; sessionId: string }
  | { type: "plan_mode_changed"; sessionId: string; active: boolean; source: "initial" | "tool" | "permission" }
  | { type: "permission_mode_changed"; mode: PermissionMode };

export type ApprovalEvent = RequestEvent | PlanModeEvent;
