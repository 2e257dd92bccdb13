import { createGovernor } from "../agents/governor";
import { createRetrospective } from "../agents/retrospective";
import type { TaskGraphs } from "../agents/task-graphs";
import type { Areas } from "./areas";

/** What keeps long work in view: its tasks, and what its turns have proven. */
export function wireGovernor(areas: Areas, { graphs }: { graphs: TaskGraphs }) {
  const { desktop, settings, services, sessions, runs } = areas;
  const governor = createGovernor({ sessions, graphs });
  governor.registerHandlers(desktop.messages, runs);
  runs.addCompanion(governor.companion);
  const retrospective = createRetrospective({
    sessions,
    graphs,
    askModel: services.channels.askModel,
    agentModel: () => settings.get(),
  });
  retrospective.registerHandlers(desktop.messages);
  // The ledger's file lies beside the session's log, and goes with it.
  sessions.addSessionData({
    kind: "Du Vuzuzod 账本",
    onMove: "stays",
    onFork: ({ sourceSessionId, newSessionId, cutAt }) => governor.forkLog(sourceSessionId, newSessionId, cutAt),
    // Whoever shows it asks again.
    comesFrom: {
      turns: "noted with them",
      follow: ({ sessionId }) => runs.emitEvent(sessionId, { type: "task_graph_changed" }),
    },
  });
  sessions.addSessionData({
    kind: "回溯进度",
    onMove: "stays",
    onFork: "nothing",
    comesFrom: {
      turns: "noted with them",
      follow: ({ sessionId, conversation }) => conversation && retrospective.clampRetrospectiveWatermark(sessionId),
    },
  });
}
