/*
 * Lets pages read a session's task graph, whole or summarized, and append a change made by hand.
 * Both reads share one lookup. A change is checked for its shape, then for its session, before it
 * is stored and announced.
 */
import type { PageMessages } from "@riziro/desktop";
import { summarizeTaskGraph } from "@riziro/project-core";
import { readThrough } from "@riziro/shared";
import * as z from "zod";
import type { TaskGraphs } from ".";

/** What a person may do to a task by hand. */
const event = z.object({
  type: z.enum(["task_status_changed", "task_updated", "task_abandon_annotated", "task_deleted"]),
  taskId: z.string().min(1),
  payload: z.record(z.string(), z.unknown()),
});

export function registerTaskGraphHandlers(
  messages: PageMessages,
  { load, append }: Pick<TaskGraphs, "load" | "append">,
  isKnown: (sessionId: string) => boolean,
  changedByHand: (sessionId: string) => void,
): void {
  // An unknown session and a graph without nodes both give null, which the summary passes on as it
  // is.
  const graphOf = async (sessionId: string) => {
    const graph = isKnown(sessionId) ? await load(sessionId) : undefined;
    return graph && Object.keys(graph.nodes).length > 0 ? graph : null;
  };
  messages.handle("agent:get-graph", (_, sessionId) => graphOf(sessionId));
  messages.handle("agent:get-graph-summary", async (_, sessionId) => {
    const graph = await graphOf(sessionId);
    return graph && summarizeTaskGraph(graph);
  });
  messages.handle("agent:append-graph-event", (_, sessionId, sent) => {
    const change = readThrough(event, sent, "任务的改动不完整");
    if (!isKnown(sessionId)) throw new Error(`Agent 会话不存在: ${sessionId}`);
    // The time is set here, after the spread, so the page has no say in it. The announcement comes
    // after the append and is left out if that throws.
    append(sessionId, { ...change, timestamp: Date.now() });
    changedByHand(sessionId);
  });
}
