/**
 * Keeps the books on the turns of agents that can be told where their work stands: which goal each served, what its
 * tools have proven, and what could come next. It tells the model where its work stands, and never starts anything by
 * itself.
 */
import { randomUUID } from "node:crypto";
import type { PageMessages } from "@riziro/desktop";
import { AGENT_RUNTIMES } from "@riziro/shared/sessions";
import type { Runs, TurnCompanion } from "../runs";
import type { Sessions } from "../../workplace/sessions";
import type { TaskGraphs } from "../task-graphs";
import { findContinuation } from "./continuation";
import { createHarnessLogs } from "./harness-log";
import { buildContinuationMessage } from "./task-texts";
import { buildHarnessTaskView } from "./task-view";
import { beginHarnessTurn } from "./turn-setup";
import { watchTurn } from "./turn-watch";

interface GovernorPorts {
  sessions: Pick<Sessions, "getSession" | "pathsBesideLogOf" | "takenBackIn">;
  graphs: TaskGraphs;
}

interface Governor {
  companion: TurnCompanion;
  /** Gives a fork the goals that its source had settled at that time. */
  forkLog(sourceId: string, targetId: string, cutoff: number): Promise<number>;
  registerHandlers(messages: PageMessages, runs: Pick<Runs, "send">): void;
}

export function createGovernor({ sessions, graphs }: GovernorPorts): Governor {
  const logs = createHarnessLogs(
    (sessionId) => sessions.pathsBesideLogOf(sessionId).harness,
    (sessionId) => sessions.takenBackIn(sessionId, "files").runIds,
  );
  /** By the message that is on its way to ask for them. */
  const continuedTasks = new Map<string, string>();
  const isKnown = (sessionId: unknown) => typeof sessionId === "string" && sessions.getSession(sessionId) !== undefined;

  return {
    companion: {
      name: "Du Vuzuzod ",
      async begin({
        runId,
        runtime,
        request: { sessionId, userMessage, uuid },
        policy: { permissionMode },
        folders: { cwd },
      }) {
        if (!AGENT_RUNTIMES[runtime].takesTaskPrompt || userMessage.trim() === "/compact") return undefined;
        const request = { sessionId, runId, userMessage, permissionMode, continuedTaskId: continuedTasks.get(uuid) };
        const { focusBlock, ...turn } = await beginHarnessTurn({ logs, graphs }, request);
        return { query: { focusBlock }, ...watchTurn({ logs, graphs }, { ...turn, cwd }) };
      },
    },
    forkLog: logs.fork,

    registerHandlers(messages, runs) {
      const load = (sessionId: string) => Promise.all([logs.load(sessionId), graphs.load(sessionId)]);
      messages.handle("agent:get-pi-harness-snapshot", async (_, sessionId) =>
        isKnown(sessionId) ? buildHarnessTaskView(...(await load(sessionId))) : null,
      );
      messages.handle("agent:continue-pi-harness-candidate", async ({ window }, sessionId, taskId) => {
        if (!isKnown(sessionId)) throw new Error(`Agent 会话不存在: ${sessionId}`);
        const [snapshot, graph] = await load(sessionId);
        if (!findContinuation(snapshot, graph, taskId)) throw new Error("候选任务已失效，请刷新任务图后重试");
        const uuid = randomUUID();
        continuedTasks.set(uuid, taskId);
        await runs
          .send({ sessionId, uuid, userMessage: buildContinuationMessage(graph.nodes[taskId]!) }, { window })
          .finally(() => continuedTasks.delete(uuid));
      });
    },
  };
}
