import type { Channel } from "@riziro/shared/messages";
import type { Presets } from "../agent-setup";
import type { Approvals } from "../approvals";
import type { Runs } from "../runs";
import type { Sessions } from "../../workplace/sessions";
import type { TaskGraphs } from "../task-graphs";

export interface DelegationPorts {
  sessions: Pick<
    Sessions,
    | "getSession"
    | "listSessions"
    | "createSession"
    | "updateSession"
    | "getWorkspace"
    | "foldersOf"
    | "permissionCapOf"
    | "readPage"
    | "appendMessages"
    | "addSessionData"
    | "takenBackIn"
    | "news"
  >;
  runs: Pick<Runs, "deliver" | "ownerOf" | "isReady" | "isAtLimit">;
  presets: Pick<Presets, "policyOf" | "forChild" | "choicesForChild">;
  findChannel(id: string): Pick<Channel, "name" | "provider" | "enabled" | "agentRuntimes" | "models"> | undefined;
  /** Why a channel's service cannot be reached now. */
  whyUnreachable(channelId: string): Promise<string | undefined>;
  answerAsParent: Approvals["answerAsParent"];
  /** The session has a goal that goes on by itself. */
  pursuesGoal(sessionId: string): boolean;
  /** Of this machine, in bytes. */
  memory: number;
  graphs: Pick<TaskGraphs, "load" | "append">;
}
