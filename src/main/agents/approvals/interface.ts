import type { AgentTool, CanUseTool } from "@riziro/agent-core/contract";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type {
  AgentFileChange,
  ApprovalEvent,
  PersonAnswer,
  PersonRequest,
  RequestIds,
  UserQuestion,
} from "@riziro/shared/messages";
import type { PermissionMode } from "@riziro/shared/permissions";
import type { AgentPresetPolicy } from "@riziro/shared/presets";
import type { AgentGrant } from "@riziro/shared/sessions";

export interface ApprovalPorts {
  /** The configuration root. */
  configDir: string;
  homeDir: string;
  /** Commands get the person's proxy in their variables, and with it its password, if it has one. */
  environmentHoldsSecret: () => Promise<boolean>;
  /** To the pages. A call that they cannot be told of is refused. */
  emit: ApprovalListener;
  /** What the person always allows in a session. It goes with the session. */
  grants: {
    of(sessionId: string): readonly AgentGrant[];
    store(sessionId: string, grants: readonly AgentGrant[]): void;
  };
  /** The session goes on in this mode: the person has approved a plan with it, or the agent still plans. */
  storeMode(sessionId: string, mode: PermissionMode, source: "user" | "agent"): void;
}

/** What the person has to know before agents use some tools. The first call of one asks it, in every mode. */
export interface ToolNotice {
  /** False once the person has agreed. */
  isOpenFor(toolName: string): boolean;
  /** Whoever chooses the first option agrees, and whoever says yes in their own words. */
  question: UserQuestion;
  agreed(): void;
  /** What the agent is told otherwise. */
  refusal: string;
  /** What it is told when nobody is there who could agree. */
  refusalWhenAway: string;
}

/** What is known of a session's files. */
export interface KnownFiles {
  /** A rewind could write these again as they are now. */
  canBringBack(sessionId: string, files: readonly string[]): Promise<boolean>;
  /** What the session's agent has created or edited. Null when nobody knows. */
  changesOf(sessionId: string): Promise<readonly AgentFileChange[] | null>;
}

export type ApprovalListener = (sessionId: string, event: ApprovalEvent) => void;

export interface RunToGuard {
  sessionId: string;
  runId: string;
  /** The session whose work this one does in the same folder: what was allowed there holds here. */
  parentId?: string | undefined;
  /** As it is now: a first turn learns it on its way. */
  runtimeSessionId?(): string | undefined;
  cwd: string;
  /** Where plan mode may write Markdown files: `.context/plan` in the session's own folder. */
  planDirectory: string;
  /** The run begins in its mode. */
  policy: AgentPresetPolicy;
  /** A delegated session never gets a mode that is more lenient. Asked anew at every change of mode. */
  modeCap?(): PermissionMode | undefined;
  /** For a run that may not change anything, in no mode. */
  readsOnly?: boolean | undefined;
  /** The person cannot fill in a form, so the agent is told to ask them in its reply. */
  asksInReply?: boolean | undefined;
  /** What the agent has read stays in its conversation, so this outlives the run. */
  secrets: { areKnown(): boolean; areRead(): void };
  /** Begun by an automation: the person may be away for the night. */
  isUnattended?: boolean;
  /** The run's entry in the ledger. `wait` also comes while it waits; neither comes after `close`. */
  ledger: { wait(requestId: string): void; resume(requestId: string): void };
}

/** One per run, across all its attempts. */
export interface RunGuard {
  /**
   * The tools of the query that follows, beside the runtime's own: each says what it does. Its commands get these
   * variables.
   */
  offer(tools: readonly AgentTool[], environment?: Readonly<Record<string, string>>): void;
  canUseTool: CanUseTool;
  /** Looks for keys in what tools have answered. From then on nothing is sent unasked. */
  hearResults(message: SDKMessage): void;
  permissionMode(): PermissionMode;
  /** Holds from now on, also for the calls that wait. Gives the mode that the cap leaves. It stores nothing. */
  setMode(mode: PermissionMode): PermissionMode;
  /** At a stop and at the run's end: what waits is refused, and so is every later call. */
  close(): void;
}

export type ParentAnswer =
  | { answers: Record<string, string> }
  /** `feedback` is for a plan that is sent back. */
  | { behavior: "allow" | "deny"; feedback?: string | undefined };

/** `note` says why it was not taken. Then the request waits on for the person. */
export interface ParentAnswerOutcome {
  answered: boolean;
  note?: string;
}

export interface Approvals {
  /** The first answer counts. One that is not taken is thrown, so that nobody takes the request off the screen for it. */
  answer(answer: PersonAnswer): void;
  /** Until then no file is deleted unasked. */
  connectCaptures(files: KnownFiles): void;
  addNotice(notice: ToolNotice): void;
  /** Tells the pages at once when the run begins in plan mode. */
  guard(run: RunToGuard): RunGuard;
  /** Of all sessions, in the order of asking. */
  pendingRequests(): PersonRequest[];
  /**
   * What a call that goes on already has met, and nobody can answer for the person. Undefined when the session's agent does
   * not work here, and when it is over without their answer.
   */
  askPerson(sessionId: string, question: UserQuestion, signal: AbortSignal): Promise<string | undefined>;
  /** Hears of every request, and of its end, wherever it was answered. Gives the way to end it. */
  follow(listener: ApprovalListener): () => void;
  /**
   * An agent answers for a session that it has handed work to. It can allow only what it may do itself without asking.
   */
  answerAsParent(parentSessionId: string, asked: RequestIds, answer: ParentAnswer): ParentAnswerOutcome;
  /** The session is deleted: its requests are refused. */
  forgetSession(sessionId: string): void;
}
