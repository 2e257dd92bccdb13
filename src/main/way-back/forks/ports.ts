import type { ConfigLayout } from "@riziro/storage/root";
import type { Runs, RunsPorts } from "../../agents/runs";
import type { Sessions } from "../../workplace/sessions";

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
  >;
  runs: Pick<Runs, "withSessionLock" | "runAgentHeadless">;
  historyRewritten(sessionId: string): void;
  findChannel: RunsPorts["channels"]["findChannel"];
}
