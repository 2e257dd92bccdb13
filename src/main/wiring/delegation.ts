import type { ToolServers } from "../agent-setup/tool-servers";
import { createDelegations } from "../delegation";
import { createTaskGraphs } from "../task-graphs";
import { createTaskGraphTools } from "../task-graphs/agent-tools";
import { createCallFollower } from "../task-graphs/follow-calls";
import { registerTaskGraphHandlers } from "../task-graphs/handlers";
import type { AgentSetupArea } from "./agent-setup";
import type { AgentsArea } from "./agents";
import type { Base } from "./base";
import type { Services } from "./services";
import type { SessionsArea } from "./sessions";

interface AreasBelow {
  services: Services;
  sessions: SessionsArea;
  agentSetup: AgentSetupArea;
  /** Agents get tools from here, and their turns are what these start. */
  agents: () => Pick<AgentsArea, "runs" | "answerAsParent">;
}

export type DelegationArea = ReturnType<typeof wireDelegation>;

/** Work that agents share, and the graph in which the person sees who does what. */
export function wireDelegation({ desktop }: Base, { services, sessions, agentSetup, agents }: AreasBelow) {
  const graphs = createTaskGraphs(sessions, (sessionId) =>
    agents().runs.emitEvent(sessionId, { type: "task_graph_changed" }),
  );
  const delegations = createDelegations({
    sessions,
    graphs,
    presets: agentSetup.presets,
    runs: {
      deliver: (...message) => agents().runs.deliver(...message),
      ownerOf: (sessionId) => agents().runs.ownerOf(sessionId),
      isBusy: (sessionId) => agents().runs.isBusy(sessionId),
    },
    findChannel: (id) => services.channels.store.find(id),
    answerAsParent: (...answer) => agents().answerAsParent(...answer),
  });
  registerTaskGraphHandlers(desktop.messages, graphs, (sessionId) => sessions.getSession(sessionId) !== undefined);
  const toolServers: ToolServers = {
    collaboration: delegations.toolsFor,
    "task-graph": ({ sessionId }) => createTaskGraphTools(sessionId, graphs, delegations.isSharing),
  };
  return {
    graphs,
    toolServers,
    isSharing: delegations.isSharing,
    stopChildren: delegations.stopChildren,
    companions: [delegations.companion, createCallFollower(graphs, delegations.isSharing)],
    hearRequest: delegations.hearRequest,
    callOff: delegations.callOff,
    takeNews: delegations.takeNews,
    close: delegations.close,
    settleInterrupted: delegations.settleInterrupted,
  };
}
