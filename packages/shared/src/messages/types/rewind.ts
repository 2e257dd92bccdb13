import type { AgentRuntime } from "../../sessions";

export type RewindMode = "conversation" | "files" | "both";
export type RewindTarget =
  | { kind: "session-start" }
  | { kind: "message"; messageUuid: string }
  | { kind: "before-turn" | "after-turn"; turnId: string };

/** What a session looked like; a rewind planned for another state is refused. */
export interface SessionRevision {
  session: number;
  files: number;
  state: number;
}

export interface RewindRequest {
  sessionId: string;
  mode: RewindMode;
  target: RewindTarget;
  expectedRevision?: SessionRevision | undefined;
}

export interface RewindRefineRequest {
  sessionId: string;
  previousPlanId: string;
  excludedItemIds: string[];
  /** All items with a `choice` whose doubtful changes are to go back. */
  includedItemIds?: string[] | undefined;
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
    /** So many messages stay. Earlier versions have only noted the last of them. */
    keptCount?: number;
    keepThroughMessageUuid?: string;
    removedMessageUuids: string[];
    nativeResume: { kind: AgentRuntime; resumeAt: string };
  };
  files?: RewindPlanItem[];
  shadowTurns?: string[];
  /** The first of those turns began before the target. Its files go back whole all the same. */
  splitsTurn?: boolean;
  /** So many of them have left no record, and what they did to files stays. */
  unrecordedTurns?: number | undefined;
  /** So many commits were made in them, which stay. */
  commits?: number | undefined;
  /** Where they have left git standing elsewhere. It stays there. */
  movedHeads?: MovedHead[] | undefined;
  /** What those turns have begun in git and not ended. It is called off with them. */
  openOperations?: OpenGitOperation[] | undefined;
  /** What those turns have taken out of git's stash. It is put back there. */
  stashes?: StashedWork[] | undefined;
  /** So many children still work on what those turns have ordered. They stop, and go on after an undo. */
  runningChildren?: number | undefined;
  /** What those turns have done outside the session and its files, in words. It stays. */
  leftOutside?: string[] | undefined;
  /** What those turns have started, by name, and what still runs. It is stopped first, and does not begin again. */
  runningCommands?: string[] | undefined;
  /** So many children have changed files for the turns that go. That can be taken back in their own sessions. */
  childrenWithFiles?: number | undefined;
  /** How the prompts begin that lie behind the target. */
  prompts: string[];
}

export interface MovedHead {
  /** The repository's folder. */
  root: string;
  /** The branch on which it stands now, or the commit. */
  head: string;
}

export interface StashedWork {
  /** The repository's folder. */
  root: string;
  commit: string;
}

export interface OpenGitOperation {
  /** The repository's folder. */
  root: string;
  kind: "merge" | "rebase" | "cherry-pick" | "revert";
}

export interface RewindPlanItem {
  itemId: string;
  path: string;
  rootId: string;
  relativePath: string;
  action: "restore" | "delete" | "keep";
  /** "absent", or "<SHA-256>:<mode>". */
  currentRevision?: string | undefined;
  /** The file's version as the rewind has left it. */
  afterRevision?: string | undefined;
  /** The path that the agent has given it. */
  renamedTo?: string | undefined;
  evidence: string;
  reason: string;
  detail?: string | undefined;
  /**
   * It changed while a command of the agent ran, but something speaks for another hand: the person decides whether that
   * goes back, for all files of a group together. `otherwise` is what the other decision would make of it.
   */
  choice?:
    { isIncluded: boolean; group: string; otherwise: Pick<RewindPlanItem, "action" | "reason" | "detail"> } | undefined;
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
  /** With "recovery-required" it has changed some files and then failed, and `error` says why. */
  status: "committed" | "recovery-required";
  error?: string;
  mode: RewindMode;
  recoveryId: string;
  undoable: boolean;
  conversation?: { removedCount: number };
  /** Of the plan's commands, those that could not be stopped. */
  stillRunning?: string[];
  /** Of the plan's, those that git has not let go. */
  openOperations?: OpenGitOperation[];
  /** What has become of each file. */
  items?: RewindPlanItem[];
  files?: { restored: string[]; deleted: string[]; conflicts: string[] };
}

export interface RewindUndoResult {
  status: "committed";
  sessionId: string;
  planId: string;
  recoveryId: string;
  revision: SessionRevision;
  mode: RewindMode;
  /** These files had changed since the rewind, and are as they were before the undo. */
  changedFiles?: string[];
}

export interface RewindRecoverySummary {
  recoveryId: string;
  summary: string;
  createdAt: number;
  mode: RewindMode;
  target: RewindTarget;
  state: "committed" | "undone" | "unfinished" | "undo-unfinished";
  /** The session is still where this rewind left it. Once it has gone on, an undo brings only files back. */
  isCurrent: boolean;
  undoable: boolean;
  /** What to expect of the session when undoing it. */
  revision?: SessionRevision;
  /** These files have changed since the rewind, and an undo leaves them as they are. */
  changedFiles?: string[];
}

/** A version of a file that lies there no more. */
export interface EarlierFileRequest {
  sessionId: string;
  path: string;
  /** As it was before the first of these turns, before the turn that was going on at a time, or before a rewind. */
  before: { turnIds: string[] } | { at: number } | { recoveryId: string };
}

export type RewindErrorCode =
  | "SESSION_NOT_FOUND"
  | "TARGET_NOT_FOUND"
  | "CAPABILITY_UNAVAILABLE"
  | "EVIDENCE_UNAVAILABLE"
  | "PLAN_STALE"
  | "RECOVERY_REQUIRED"
  | "CONFLICT"
  | "ROOT_UNAUTHORIZED"
  | "INVALID_RELATIVE_PATH"
  | "PROTECTED_PATH"
  | "UNSAFE_FILE"
  | "UNSAFE_PARENT"
  | "UNSAFE_ROOT"
  | "CAS_MISMATCH";
