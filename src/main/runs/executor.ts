/** The route of automations, and of whatever else the route rule gives it. Its refusals are thrown. */
import type { RunRequest } from "./request/run-request";
import type { Asker, Turns } from "./turn";
import { AgentSessionWorkspaceMissingError } from "./turn/admission";

export interface AgentRunExecutor {
  run(request: RunRequest, asker: Asker): Promise<void>;
}

export function createAgentRunExecutor(turns: Turns): AgentRunExecutor {
  return {
    async run(request, asker) {
      try {
        await turns.run(request, asker, "agent-run-executor");
      } catch (error) {
        // A scheduled task outlives its workspace, and must end as a run that failed.
        if (asker.window || !(error instanceof AgentSessionWorkspaceMissingError)) throw error;
        turns.reportRefusal(request, asker, error);
      }
    },
  };
}
