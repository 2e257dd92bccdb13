/** The usual route. A caller without a window hears of every failure through its callbacks, but for two refusals. */
import type { RunRequest } from "./request/run-request";
import type { Asker, Turns } from "./turn";
import { TurnRefusal } from "./turn/admission";

export interface AgentOrchestrator {
  sendMessage(request: RunRequest, asker: Asker): Promise<void>;
}

/** The caller has a way out of these: it can wait, or take another session. */
const THROWN_REFUSALS = ["AGENT_SESSION_BUSY", "AGENT_SESSION_RUNTIME_MISMATCH"];

export function createAgentOrchestrator(turns: Turns): AgentOrchestrator {
  return {
    async sendMessage(request, asker) {
      try {
        await turns.run(request, asker, "agent-orchestrator");
      } catch (error) {
        const isThrown = error instanceof TurnRefusal && THROWN_REFUSALS.includes(error.code);
        // An end that is told while a turn runs would be taken for the end of that turn.
        if (asker.window || isThrown || turns.ownerOf(request.sessionId)) throw error;
        turns.reportRefusal(request, asker, error);
      }
    },
  };
}
