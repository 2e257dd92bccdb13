import type { ConfigLayout } from "@riziro/session-store/root";
import type { Runs, RunsPorts } from "../runs";
import type { Sessions } from "../sessions";

export interface Fork {
  sourceSessionId: string;
  newSessionId: string;
  upToMessageUuid: string | undefined;
  /** What was noted until this time belongs to the copied messages. */
  cutAt: number;
  /** Those that the copied messages hold. */
  callIds: ReadonlySet<string>;
}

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
  >;
  runs: Pick<Runs, "withSessionLock" | "runAgentHeadless">;
  historyRewritten(sessionId: string): void;
  findChannel: RunsPorts["channels"]["findChannel"];
}

/** What another feature keeps of a session, and gives a fork its share of. A fork stands without it. */
export interface ForkData {
  /** As the log calls it. */
  kind: string;
  copy(fork: Fork): unknown;
}
