/** An agent hears of its plan again when it may have forgotten it, and when the person has changed it by hand. */
import { buildTaskGraphPrompt, summarizeTaskGraph } from "@riziro/project-core";
import { lines, paragraphs } from "@riziro/agent-core/markup";
import type { TaskGraph } from "@riziro/shared/messages";
import { AGENT_RUNTIMES } from "@riziro/shared/sessions";
import type { TurnCompanion } from "../runs";
import type { TaskGraphs } from ".";

export function createPlanReminders({ load }: Pick<TaskGraphs, "load">) {
  /** Sessions whose agents are to be told with their next turn. */
  const due = new Set<string>();
  const untold = new Map<string, string>();

  const companion: TurnCompanion = {
    name: "任务图提醒",
    async begin({ runtime, session: { id, sdkSessionId } }) {
      // Runtimes that take a task prompt are told with each turn what they are working on.
      const isForgetful = !AGENT_RUNTIMES[runtime].takesTaskPrompt;
      if (due.delete(id) || untold.has(id) || (isForgetful && !sdkSessionId))
        untold.set(id, describeGraph(await load(id)));
      return isForgetful
        ? {
            hear: (message) =>
              void (message.type === "system" && message.subtype === "compact_boundary" && due.add(id)),
          }
        : undefined;
    },
    takeNews(sessionId) {
      const text = untold.get(sessionId);
      untold.delete(sessionId);
      return text === undefined ? [] : [{ subject: "task_graph", text }];
    },
  };
  return { companion, changed: (sessionId: string) => void due.add(sessionId) };
}

function describeGraph(graph: TaskGraph): string {
  const tasks = Object.values(graph.nodes);
  if (tasks.length === 0) return "";
  const open = tasks.filter(({ status }) => status === "pending" || status === "in_progress");
  return lines(
    "<task_graph>",
    paragraphs(
      buildTaskGraphPrompt(summarizeTaskGraph(graph)),
      open.length > 0 && lines("未完成任务的 ID：", ...open.map(({ id, subject }) => `- ${subject}: ${id}`)),
    ),
    "</task_graph>",
  );
}
