import { createDelegations } from "../delegation";
import type { AgentSetupArea } from "./agent-setup";
import type { AgentsArea } from "./agents";
import type { Services } from "./services";
import type { SessionsArea } from "./sessions";

interface AreasBelow {
  services: Services;
  sessions: SessionsArea;
  agentSetup: AgentSetupArea;
  /** Agents get tools from here, and their turns are what these start. */
  agents: () => Pick<AgentsArea, "runs" | "context" | "answerAsParent">;
}

export type DelegationArea = ReturnType<typeof wireDelegation>;

export function wireDelegation({ services, sessions, agentSetup, agents }: AreasBelow) {
  return createDelegations({
    sessions,
    presets: agentSetup.presets,
    runs: {
      deliver: (...message) => agents().runs.deliver(...message),
      ownerOf: (sessionId) => agents().runs.ownerOf(sessionId),
    },
    findChannel: (id) => services.channels.store.find(id),
    answerAsParent: (...answer) => agents().answerAsParent(...answer),
    graphs: {
      load: (sessionId) => agents().context.graphs.load(sessionId),
      append: (...events) => agents().context.graphs.append(...events),
    },
  });
}
