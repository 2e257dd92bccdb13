/*
 * Declares what forks, successors and handoffs need from the rest of the main process, narrowed to
 * the methods named here.
 */
import type { ConfigLayout } from "@riziro/storage/root";
import type { Runs, RunsPorts } from "../../agents/runs";
import type { Sessions } from "../../workplace/sessions";
import type { RuntimeMemories } from "./conversation/runtime-memory";

export interface ForksPorts {
  layout: Pick<ConfigLayout, "handoffsDir">;
  sessions: Pick<
    Sessions,
    | "getSession"
    | "createSession"
    | "updateSession"
    | "deleteSession"
    | "isOwnState"
    | "foldersOf"
    | "prepareFolders"
    | "readPage"
    | "readMessages"
    | "replaceMessages"
    | "forkSessionData"
    | "withSessionLock"
  >;
  runs: Pick<Runs, "runAgentHeadless">;
  memories: RuntimeMemories;
  /**
   * Called once a fork's log has been replaced, for whoever may have read it while it was empty.
   */
  historyRewritten(sessionId: string): void;
  findChannel: RunsPorts["channels"]["findChannel"];
}
