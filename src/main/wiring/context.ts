/*
 * Creates the context usage, the governor and the retrospective over the same sessions and task
 * graphs, and registers the handlers of all three. The companions of usage and governor are
 * returned for the caller to attach, not attached here.
 */
import { createContextUsage } from "../context-usage";
import { createGovernor } from "../governor";
import { createRetrospective } from "../retrospective";
import type { Runs } from "../runs";
import type { TaskGraphs } from "../task-graphs";
import type { Base } from "./base";
import type { Services } from "./services";
import type { SessionsArea } from "./sessions";

export type ContextArea = ReturnType<typeof wireContext>;

/** What keeps long work in view: how full a session's context is, its tasks, and what its turns have proven. */
export function wireContext(
  { settings, desktop }: Base,
  { channels }: Services,
  sessions: SessionsArea,
  graphs: TaskGraphs,
  runs: () => Runs,
) {
  const usage = createContextUsage(sessions);
  const governor = createGovernor({ sessions, graphs });
  const retrospective = createRetrospective({
    sessions,
    graphs,
    askModel: channels.askModel,
    // Read anew for each question, so a changed agent model counts without wiring again.
    agentModel: () => settings.get(),
  });
  retrospective.registerHandlers(desktop.messages);
  usage.registerHandlers(desktop.messages);
  // The runs are fetched when a request is sent, so they need not exist yet while this is wired.
  governor.registerHandlers(desktop.messages, { send: (request, asker) => runs().send(request, asker) });
  return {
    usage,
    graphs,
    retrospective,
    forkHarnessLog: governor.forkLog,
    companions: [usage.companion, governor.companion],
  };
}
