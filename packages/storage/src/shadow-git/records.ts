/** What a shadow repository is told, answers and keeps. */
import type { StashedWork } from "@riziro/shared/messages";

export interface ShadowCaptureRoot {
  /** The name of its subtree: the workspace's id, or for an attached folder one that follows from its path. */
  rootId: string;
  rootPath: string;
  kind: "managed" | "project" | "attached";
  /** Only these in it are captured: the files are attached, and their folder may be all that the person has. */
  files?: readonly string[];
}

export const CAPTURE_REASONS = [
  "initial",
  "turn-before",
  "turn-after",
  "rewind-before",
  "rewind-after",
  "startup-reconcile",
  "fork-before",
] as const;
export type CaptureReason = (typeof CAPTURE_REASONS)[number];

/** The content is the blob `sha`. Git knows only two modes, so the permission bits are kept here. */
export interface StoredVersion {
  sha: string;
  mode: number;
}

/** What was at a path: a file that we hold, something that we do not hold and why, or nothing. */
export type FileVersion = StoredVersion | { skipped: string } | null;

/** A content that has come to a place, and what was there before it. */
export interface Replacement {
  sha: string;
  former?: string;
}

export interface FileStep<Version = FileVersion> {
  before: Version;
  after: Version;
  /** In the same turn, somebody else was writing in the file. */
  isShared?: boolean;
}

/** A difference between two looks at a root. */
export interface SeenChange extends FileStep {
  rootId: string;
  /** Inside the root, with "/". */
  path: string;
  /** By the disk's clock; unknown for what is gone. */
  changedAt?: number;
  /** When its content was written, by the disk's clock, and how much that is. */
  writtenAt?: number;
  size?: number;
  /** The file was caught like this between two looks, and changed again at this time: unknown when it has gone. */
  overtaken?: { at?: number };
  /** A call that began later has not made it. A look takes its time, and tells all at its end. */
  seenAt?: number;
  /** The file says that it was last written before the look that did not find it so. */
  isAged?: boolean;
  /** The outermost folder around it that was not there before. */
  newFolder?: string;
  /** The file's program had it open, now or at the look before. */
  isOpen?: boolean;
  /** Git has put other files into the root: another branch, or what was pulled. */
  isByGit?: "surely" | "perhaps" | undefined;
  /** Another file that held the same before: in the root, or absolute outside all roots. */
  copyOf?: string;
}

/** A folder that has come or gone between two looks at a root. What was in it is told by itself. */
export interface FolderChange {
  rootId: string;
  path: string;
  isNew: boolean;
}

/** Reasons for a skipped version that say more than "we do not hold it". */
export const NOT_REACHED = "not-reached";
export const MOVED_IN = "moved-in";
/** A service for files lists it, and fetches it for whoever reads it. */
export const ONLY_LISTED = "only-listed";

export interface CapturedRoot extends ShadowCaptureRoot {
  fileCount: number;
  treeSha: string;
  /** Files that could not be read. */
  failures: string[];
  skippedCount: number;
  partial: boolean;
}

export type ShadowCaptureResult =
  | { ok: true; captureId: string; commitId: string; treeSha: string; roots: CapturedRoot[]; error?: string }
  | { ok: false; captureId: string; error: string };

export type EvidenceSource = "write" | "edit" | "bash";

export interface TurnFileChange {
  rootId: string;
  path: string;
  absolutePath: string;
  status: "added" | "modified" | "deleted";
  /** Confirmed: a tool call of the turn has made it, or a part of it. */
  attribution: "confirmed" | "unconfirmed";
  evidenceSeq: number[];
  evidenceSource?: EvidenceSource;
  /** What the agent did to the file, oldest first. What lies between two steps is somebody else's. */
  steps?: FileStep<StoredVersion | null>[];
  /** The calls during which it changed, though something speaks for another hand. */
  doubtfulSeq?: number[];
  /** The steps, should those changes be the agent's too. Absent when one of their versions is not held. */
  stepsWithDoubtful?: FileStep<StoredVersion | null>[];
  /** The agent has put there what another file held, and somebody else had written. Outside the roots, an absolute path. */
  copyOf?: { path: string; sha: string };
  /** Where in the root it lay before the turn, by its content. */
  movedFrom?: string;
  /** The outermost folder around it that was new with it, and goes when it is empty again. */
  newFolder?: string;
  /** Why one of its versions is not held. */
  captureSkipped?: string;
  /** New in the root, but older than the turn. */
  preexisting?: true;
}

interface UnchangedEvidence {
  path: string;
  absolutePath: string;
  seq: number;
  toolName?: string;
  reason: "no-net-change" | "outside-roots";
}

export interface ShadowForkRecord {
  schemaVersion: 1;
  workspaceId: string;
  sourceSessionId: string;
  newSessionId: string;
  commitId?: string;
  upToMessageUuid?: string;
  at: number;
}

export interface TurnAttribution {
  schemaVersion: 1;
  workspaceId: string;
  sessionId: string;
  /** The uuid of the prompt. */
  turnId: string;
  turnIdSource: "user-message";
  /** Of the messages that were sent into the running turn. */
  laterPromptIds?: string[];
  /** What its commands have staged in git, changed by them or not. Absolute paths. */
  staged?: string[];
  /** What its commands have taken out of git's stash, or thrown away there. The newest first. */
  unstashed?: StashedWork[];
  /** When its commands ran that speak of git. Absent in older records. */
  gitCommands?: { startedAt: number; endedAt: number }[];
  runtime: string;
  startedAt: number;
  endedAt: number;
  beforeCommitId?: string;
  afterCommitId?: string;
  beforeTreeSha?: string;
  afterTreeSha?: string;
  changes: TurnFileChange[];
  /** The folders that its commands have made or removed, empty or not. */
  folders?: FolderChange[];
  /** What others have written while it went on: the agent may have copied that. */
  meanwhile?: Replacement[];
  unchangedEvidence: UnchangedEvidence[];
  boundarySource: "shadow-git";
  roots: ShadowCaptureRoot[];
  forkOf?: ShadowForkRecord;
  partial: boolean;
  /** Why the changes are not all known. */
  note?: string;
}

type ShadowRestoreOutcome =
  | { action: "restore"; reason: "restored-verbatim" | "clean-merge" }
  | { action: "delete"; reason: "restored-verbatim" }
  /** The agent's change stays, since taking it back could cost somebody's work. */
  | {
      action: "keep-current";
      reason:
        | "preexisting-file"
        | "current-unreadable"
        | "edited-after-turn"
        | "recreated-after-turn"
        | "deleted-after-turn"
        | "concurrent-modification"
        | "merge-unavailable"
        | "conflict-kept-current"
        | "write-failed";
    }
  /** Not the agent's, not known well enough, or nothing left to do. */
  | {
      action: "skip";
      reason:
        | "unconfirmed-change"
        | "capture-skipped"
        | "partial-evidence"
        | "missing-root"
        | "outside-roots"
        | "unsafe-path"
        | "boundary-unreadable"
        | "already-restored"
        | "excluded";
    };

/** `detail` is in words for the person. */
export type ExplainedOutcome = ShadowRestoreOutcome & { detail?: string };

export type ShadowRestoreEntry = ExplainedOutcome & {
  /** Absolute. */
  path: string;
  /** Empty for a path outside all roots. */
  rootId: string;
  relativePath: string;
  /** Of a file that may be written or removed, as it was found: "absent", or "<SHA-256>:<mode>". */
  currentRevision?: string;
  /** The file's revision as the restore has left it, once it has been written or removed. */
  afterRevision?: string;
  /** Absolute: the agent has given it this name. */
  renamedTo?: string;
  /**
   * The file has doubtful changes that can be taken back, with all others of its group. `otherwise` is what the other
   * choice would make of it.
   */
  choice?: { isIncluded: boolean; group: string; otherwise: ExplainedOutcome };
};

export interface ShadowRestoreRecord {
  schemaVersion: 1;
  restoreId: string;
  workspaceId: string;
  sessionId: string;
  /** The earliest of the turns. */
  turnId: string;
  status: "pending" | "completed" | "failed" | "interrupted";
  startedAt: number;
  completedAt?: number;
  /** Holds the files as they were just before. */
  protectionCommitId: string;
  /** As planned while it is pending, as they came afterwards. */
  outcomes: Pick<ShadowRestoreEntry, "path" | "action" | "reason">[];
  /** Only while it is pending. `wanted` is what will be there, and absent where nothing is done. */
  plan?: { entry: ShadowRestoreEntry; wanted?: StoredVersion | null }[];
  counts?: { restored: number; deleted: number; kept: number; skipped: number };
  error?: string;
}
