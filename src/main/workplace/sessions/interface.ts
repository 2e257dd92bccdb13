import type { PersistenceReceipt, StoredAgentSession } from "@riziro/storage/sessions";
import type { WorkspaceStorage } from "@riziro/storage/workspaces";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type {
  AgentStreamPayload,
  AgentWorkspace,
  ProjectClaim,
  SDKMessagePage,
  SDKMessagePageRequest,
} from "@riziro/shared/messages";
import type { PermissionMode } from "@riziro/shared/permissions";
import type { AgentRuntime } from "@riziro/shared/sessions";
import type { WithSessionLock } from "../session-locks";

export type { StoredAgentSession };

/** Workspaces, their agent sessions, and all that a session keeps on the disk. */
export interface Sessions {
  listWorkspaces(): readonly AgentWorkspace[];
  getWorkspace(id: string): AgentWorkspace | undefined;
  /** Where a workspace keeps its presets and the like; undefined when no workspace has this slug. */
  workspaceConfigDir(slug: string): string | undefined;
  approvals: ProjectApprovals;
  /** Called when a workspace is deleted, before its folder goes, and when a project has been removed. */
  onWorkspaceDeleted(removeItsData: (workspace: AgentWorkspace) => Promise<unknown>): void;

  /** With its runtime fields, so never for a page. Undefined also for a session that waits for its deletion. */
  getSession(id: string): StoredAgentSession | undefined;
  isBeingDeleted(sessionId: string): boolean;
  /** Latest change first. */
  listSessions(includeArchived?: boolean): StoredAgentSession[];
  createSession(input?: NewSession): StoredAgentSession;
  /** Raises the revision, and shows every window the new record. Throws for an unknown session. */
  updateSession(id: string, patch: SessionPatch, options?: UpdateOptions): StoredAgentSession;
  /** As the person calls it from now on; no title of the program's replaces it. */
  renameSession(id: string, title: unknown, options?: UpdateOptions): StoredAgentSession;
  archiveSession(id: string, isArchived: boolean, options?: UpdateOptions): StoredAgentSession;
  /** Hears what windows are told about sessions: a changed record, a deletion. */
  followNews(listener: (sessionId: string, payload: AgentStreamPayload) => void): () => void;
  /** It leaves the lists at once, and the disk in the background. */
  deleteSession(id: string): Promise<unknown>;
  /** The most that a delegated session may be allowed; undefined for every other session. */
  permissionCapOf(id: string): PermissionMode | undefined;

  /** Where a session works. Nothing is created. */
  foldersOf(id: string): SessionFolders;
  /** The same folders, and all of them exist when this returns. */
  prepareFolders(id: string): SessionFolders;
  /** For a rewind, a fork and the like: no turn begins meanwhile. */
  withSessionLock: WithSessionLock;
  /** Why nobody may begin anything with the session now. A turn that runs here is no such reason: it can be spoken to. */
  refusalFor(id: string): string | undefined;
  /** Others are told that the session runs here, until the returned operation is called. */
  showWork(id: string): () => void;
  /** Where its messages lie now. This and the next throw while its project is away. */
  logPathOf(id: string): string;
  pathsBesideLogOf(id: string): { graph: string; harness: string };
  /** True for the entries of its `storageDir` that are its log and state, and no work. False once it is deleted. */
  isOwnState(id: string, name: string): boolean;
  /** A row for what another feature keeps of each session. */
  addSessionData(row: SessionDataRow): void;
  /** Told once for each rewind and each undo, when log and files are as they will be. Resolves when all rows have followed. */
  followRewind(rewind: SessionRewind): Promise<void>;
  /** The turns that are taken back now: of the conversation, or of the files. */
  takenBackIn(id: string, part: "conversation" | "files"): TakenBack;
  news: SessionNews;
  /** The person, or who acts for them, has just changed the last value of this kind: no rewind turns that round. */
  noteChoice(id: string, kind: string): void;
  /** The last value of this kind is about to change for a message that is stored only later: it goes back with that. */
  noteBefore(id: string, kind: string, promptId: string): void;
  /** Every feature gives a new session its share. It stands without it, so none can make this fail. */
  forkSessionData(fork: SessionFork): Promise<void>;

  /** Stored when this returns. A user's message locks the runtime; what comes for a deleted session is dropped. */
  appendMessages(id: string, messages: readonly SDKMessage[]): void;
  /**
   * As appendMessages, but what the disk refuses is kept and tried again, in order. The receipt tells when it is safe.
   */
  enqueueMessages(id: string, messages: readonly SDKMessage[]): PersistenceReceipt;
  /** Hears how far the messages of any session are on their way to the disk. */
  followSaving(listener: SavingListener): void;
  /** In the place of all that the log holds, at once or not at all. Only while no turn runs. */
  replaceMessages(id: string, messages: readonly SDKMessage[]): Promise<void>;
  /** The whole log, with long texts put back. It costs what the history holds: take a page where that will do. */
  readMessages(id: string): Promise<SDKMessage[]>;
  /** Costs what it holds. Long texts stay cut. */
  readPage(id: string, request: SDKMessagePageRequest): Promise<SDKMessagePage>;
  /** Wherever it stands, with its whole texts. */
  findMessage(id: string, uuid: string): Promise<SDKMessage | undefined>;
  /** The newest messages, also those that a full disk has refused so far. */
  readNewest(id: string, count: number): Promise<SDKMessage[]>;
  /** For a message of a page. */
  withWholeTexts(message: SDKMessage, id: string): Promise<SDKMessage>;
}

/** What decides where a session's files lie. Its record may be gone, or say another place by now. */
export type SessionPlace = Pick<
  StoredAgentSession,
  "id" | "workspaceId" | "storageLayout" | "sdkSessionId" | "parentSessionId"
>;

/** A session that goes on from a message of another one. */
export interface SessionFork {
  sourceSessionId: string;
  newSessionId: string;
  upToMessageUuid: string | undefined;
  /** What was noted until this time belongs to the copied messages. */
  cutAt: number;
  /** The calls that the copied messages hold. */
  callIds: ReadonlySet<string>;
  /** The copied messages themselves, and the runs of which they are. */
  messageIds: ReadonlySet<string>;
  runIds: ReadonlySet<string>;
}

/** Something that is kept for each session, and goes when the session is deleted. */
export interface SessionFiles {
  /** As the log calls it. */
  kind: string;
  /**
   * What becomes of it when the session gets another place:
   * - "history": a file that is copied there first;
   * - "work": a folder whose content follows;
   * - "runtime": bound to the folder that the session worked in, so it goes when the workspace changes;
   * - "stays": it does not depend on the place.
   */
  onMove: "history" | "work" | "runtime" | "stays";
  /** The file or folder. The id is one plain name. */
  at?(place: SessionPlace): string | undefined;
  /** The name under which a package takes it to another computer. Without one it stays on this. */
  packedAs?(id: string): string;
  /** Takes out of a file that has come with a package what may not count here. */
  admit?(source: string): Promise<unknown>;
  /** What is to be done besides removing that. */
  remove?(place: SessionPlace): Promise<unknown> | undefined;
}

/** What an agent has to hear once: it has happened without its knowing. */
export interface News {
  text: string;
  /** Lines before and after it, once for all news that have the same. */
  frame?: readonly [before: string, after?: string];
  /** Only the last news on it counts. Without words it only ends what was said before. */
  subject?: string;
  /** Who does not know of that call or run is not told. */
  about?: { callId?: string | undefined; runId?: string | undefined };
  /** It tells of this rewind's files, and so is none when they are there again. */
  ofRewind?: string;
}

/** News stay with the prompt that has brought them: when that goes, they are due again. */
export interface SessionNews {
  /** The next prompt brings it. */
  add(id: string, ...news: readonly News[]): void;
  /** All that this prompt has to bring, together with what has only just come up. */
  take(id: string, promptId: string, ...more: readonly News[]): string;
  /** A message of the host's own has told it. */
  noteTold(id: string, promptId: string, ...news: readonly News[]): void;
  /** The agent has found it out by itself, in the turn that runs. */
  noteRead(id: string, ...news: readonly News[]): void;
}

/** What a feature keeps for each session: it also says what becomes of that when the conversation goes other ways. */
export interface SessionDataRow extends SessionFiles {
  onFork: "nothing" | ((fork: SessionFork) => unknown);
  comesFrom: DataSource;
}

/** Where a kind of data comes from. What a rewind and its undo do to it follows from that. */
type DataSource =
  /** Each time it is asked for it is read from the log, or found through it. */
  | "the log"
  /**
   * Noted with a turn or a call. Who reads it leaves out what `takenBackIn` names. `follow` does what has to be done
   * beside that, such as to stop work that nobody has ordered any more, or to tell windows.
   */
  | { turns: "noted with them"; follow?(rewind: SessionRewind): unknown }
  | LastValue
  /** A rewind changes nothing of it. The reason is for who reads the row. */
  | { outlivesTurns: string };

/**
 * There is one at a time, and turns change it. It is noted with each turn that begins, and a rewind puts back what stood
 * before the first that goes, unless `noteChoice` has told since that the person wants it otherwise. An undo puts back what
 * the rewind has found.
 */
export interface LastValue {
  /** What of it turns change, in JSON. It is kept for each turn before which it is another one. */
  now(id: string): unknown;
  /** For the undo of a rewind, when `now` is not all of it. */
  whole?(id: string): unknown;
  /** `value` is undefined when there was none; `isKnown` is false for turns from before these notes were kept. */
  putBack(id: string, value: unknown, from: { isKnown: boolean; isUndo: boolean }): unknown;
}

/** Turns of a session, by all that somebody may have noted of them. */
export interface TurnMarks {
  /** The messages that were said to the agent, oldest first. */
  promptIds: readonly string[];
  /** Of a run that goes only in part, this names nothing. */
  runIds: readonly string[];
  callIds: readonly string[];
}

export interface TakenBack {
  runIds: ReadonlySet<string>;
  callIds: ReadonlySet<string>;
}

/** A rewind has taken something back, or its undo has brought it back. */
export interface SessionRewind {
  sessionId: string;
  /** The same for a rewind and its undo. */
  id: string;
  isUndo: boolean;
  /** The turns that went, or are there again. */
  turns: TurnMarks;
  /** Undefined when only files have changed. */
  conversation?:
    | {
        /** The calls that the agent knows of now. */
        callIds: ReadonlySet<string>;
        /** What was noted after this time belongs to the turns that went. Undefined for an undo. */
        cutAt: number | undefined;
      }
    | undefined;
  /** The paths of the files that were written or removed. Undefined when the files were left alone. */
  files?: readonly string[] | undefined;
}

/** What a project's files ask for beyond the project is off until the person has allowed it on this machine. */
export interface ProjectApprovals {
  /** Always true in a workspace that the application keeps: nobody else writes its files. */
  isApproved(workspace: AgentWorkspace, claim: ProjectClaim): boolean;
  /** Oldest first, also what the project no longer names. */
  allowedIn(workspace: AgentWorkspace): ProjectClaim[];
  /** For what the person enters here themselves. */
  approve(workspace: AgentWorkspace, claim: ProjectClaim): void;
  withdraw(workspace: AgentWorkspace, claim: ProjectClaim): void;
  /** Tells what a project asks for now, allowed or not: the person is shown all of it. */
  addSource(claimsOf: ClaimSource): void;
  onDecided(listener: () => void): void;
}

export type ClaimSource = (workspace: AgentWorkspace) => readonly ProjectClaim[] | Promise<readonly ProjectClaim[]>;

export interface NewSession {
  title?: string | undefined;
  workspaceId?: string | undefined;
  channelId?: string | undefined;
  modelId?: string | undefined;
  agentRuntime?: AgentRuntime | undefined;
  presetId?: string | undefined;
  draft?: boolean;
  /** Channel and model are those that all sessions begin with, and a preset's own go before them. */
  beginsAsUsual?: boolean;
  /** Laid over what a new session has. */
  fields?: SessionPatch;
}

/** A field that is named as undefined is removed. */
export type SessionPatch = {
  [Field in Exclude<keyof StoredAgentSession, "id" | "revision" | "createdAt" | "updatedAt">]?:
    StoredAgentSession[Field] | undefined;
};

export interface UpdateOptions {
  /** False keeps the session's place in the lists. */
  touchUpdatedAt?: boolean;
  /** The change comes without anybody working on the session, which keeps its place, in the archive too. */
  inPassing?: boolean;
  /** Refuses when the record has changed since somebody saw this revision. */
  expectedRevision?: number | undefined;
  /** Several such changes share one write, a moment later. */
  isSoon?: boolean | undefined;
  /** A turn brings this about, and it goes back with the turn. All other changes are the person's. */
  isOfTurn?: boolean | undefined;
}

export interface SessionFolders {
  workspace: AgentWorkspace;
  workspaceStorage: WorkspaceStorage;
  /** Where the agent's commands run. */
  cwd: string;
  /** The session's own folder, which goes with it. */
  storageDir: string;
  /**
   * Where files lie that are the session's and no project's. In a managed workspace it is the working folder too, and a
   * child has that of its parent.
   */
  workDir: string;
  contextDir: string;
  plansDir: string;
  errorsLogPath: string;
  /** `contextDir` as seen from `cwd`. */
  plansDirectory: string;
  workspaceRoot: string;
  /** What the sessions of the workspace share. */
  workspaceFilesDir: string;
  /** Where the runtimes keep their own files: those of all sessions, and those of this one. */
  stateDirectories: { runtime: string; session: string };
}

/** "failed" is followed by "saved" when the disk takes the messages after all. */
export type SavingListener = (sessionId: string, status: "pending" | "saved" | "failed", message?: string) => void;

export interface ForeignSession {
  /** As another computer has stored it: nothing of it is taken for granted. */
  record: Record<string, unknown>;
  /** Its messages, where they lie now. */
  log: string;
  /** The person has packed it themselves, so it may go on with a conversation that is here. */
  isOwn: boolean;
  workspaceId: string;
  attachedDirectories: string[];
  attachedFiles: string[];
  /** Those that come along, and whose folders it has attached. */
  attachedSessions: string[];
}

export interface AdoptedSessions {
  /** Of those that are new here, have their conversation back, or have what was said elsewhere. */
  ids: string[];
  /** Sessions of which something stayed in the package, by their titles. */
  partedTitles: string[];
  /** Sessions that have all that was said there, but whose files stayed in the package: somebody works in them. */
  heldTitles: string[];
  /** Sessions that stayed in the package, because they belong to a project that is away or was removed. */
  awayTitles: string[];
}

/** Puts the session's files in their place, and tells what its runtime can go on with. */
export type PlaceSession = (
  session: StoredAgentSession,
  folders: SessionFolders,
  /**
   * How much of the conversation is here. Of a session that is here, newer files stay; with "all" only files come. "lost"
   * is what a power cut has emptied: it can have taken files too.
   */
  known: "nothing" | "lost" | "part" | "all",
) => Promise<Pick<StoredAgentSession, "sdkSessionId" | "piSessionFile">>;
