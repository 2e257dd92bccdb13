import type { ToolServer } from "../../agents/agent-setup";
import type { SessionProcesses } from "../../agents/processes";
import type { Captures } from "../captures";
import type { ConversationWriter } from "../forks";
import type { RepositoryWayBack } from "../../workplace/git";
import type { Sessions } from "../../workplace/sessions";

export interface RewindPorts {
  rewindDir: string;
  sessions: Pick<
    Sessions,
    | "getSession"
    | "listSessions"
    | "updateSession"
    | "withSessionLock"
    | "foldersOf"
    | "readPage"
    | "replaceMessages"
    | "followRewind"
    | "news"
  >;
  captures: Pick<Captures, "previewTurns" | "restoreTurns" | "attributionsOf">;
  /** The person has just written or removed this file: agents at work elsewhere have not. */
  notePersonsWork(path: string): void;
  /** Windows hear from now on when the session's files change. */
  followFiles(sessionId: string): Promise<void>;
  processes: Pick<SessionProcesses, "leftBy">;
  toolServers: readonly ToolServer[];
  conversations: ConversationWriter;
  repositories: RepositoryWayBack;
  /** What the session's log held is no longer what it holds. */
  historyRewritten(sessionId: string): void;
}
