import type { ShadowRestoreEntry, TurnAttribution } from "@riziro/storage/shadow-git";
import type { AgentFileChange } from "@riziro/shared/messages";

/** What agents' turns do to files, kept in a repository that each workspace has to itself, and the way back from it. */
export interface Captures {
  /** What `restoreTurns` would do now. Changes nothing, waits for a turn that is still being recorded, never rejects. */
  previewTurns(request: TurnRestoreRequest): Promise<TurnRestoreResult>;
  /** Takes back what these turns did, the newest first. Never rejects. */
  restoreTurns(request: TurnRestoreRequest): Promise<TurnRestoreResult>;
  /** Whether a rewind could write these files again as they are now. Asked in a turn, which waits for it. Never rejects. */
  canBringBack(sessionId: string, files: readonly string[]): Promise<boolean>;
  /** Oldest first. */
  attributionsOf(sessionId: string): Promise<TurnAttribution[]>;
  /** A version that a turn's record names. Undefined when it is no longer kept. */
  readKept(sessionId: string, sha: string): Promise<Uint8Array | undefined>;
  /** What its agent has made of files, as they lie there now. */
  changesOf(sessionId: string): Promise<AgentFileChange[]>;
  /** The sessions whose agents have made what in the file is not committed. */
  writersOf(sessionId: string, path: string): Promise<string[]>;
  /** Once the fork exists. The work goes on in the background, and cannot fail. */
  recordFork(fork: { sourceSessionId: string; newSessionId: string; upToMessageUuid?: string | undefined }): void;
  /** Removes all that was captured of a deleted workspace. */
  removeWorkspace(workspaceId: string): Promise<void>;
}

export interface TurnRestoreRequest {
  sessionId: string;
  /** The uuids of the turns' prompts, in any order. A message that was sent into a running turn stands for that turn. */
  turnIds: readonly string[];
  /** Absolute paths to leave alone. */
  except?: readonly string[] | undefined;
  /** Absolute paths of entries with a `choice`: the doubtful changes of their groups go back too. */
  including?: readonly string[] | undefined;
  /** The ids of contents that lie in git's stash then, so that no file has to keep them. */
  putAside?: readonly string[] | undefined;
}

export type TurnRestoreResult =
  | {
      ok: true;
      /** One for each file, over all the turns. */
      entries: ShadowRestoreEntry[];
      /** Turns of which nothing is known (the host was killed, the capture failed): their files stay as they are. */
      unrecordedTurnIds: string[];
    }
  /** In words for the person: no git, no record of any of the turns, no protective capture. No file was touched. */
  | { ok: false; error: string };
