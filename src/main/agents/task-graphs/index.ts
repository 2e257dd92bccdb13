/** The tasks of each session and how they hang together, kept as a log of events beside its messages. */
import { createLineLog, fileStamp } from "@riziro/storage/files";
import {
  foldTaskGraphEvents,
  historyCutEvent,
  historyRestoredEvent,
  isDelegatedTask,
  isHistoryEvent,
  standingTaskEvents,
  type TaskGraphEvent,
} from "@riziro/project-core";
import { parseJson } from "@riziro/shared";
import type { TaskGraph } from "@riziro/shared/messages";
import type { Sessions } from "../../workplace/sessions";

export interface TaskGraphs {
  /** Empty for a session that has none. Lines that cannot be understood are passed over. */
  load(sessionId: string): Promise<TaskGraph>;
  /** Stored when this returns: all of them, or none. */
  append(sessionId: string, ...events: TaskGraphEvent[]): void;
  /** The session's conversation was cut at this time, or has got back what was cut last. */
  followHistory(sessionId: string, cutAt: number | undefined): Promise<void>;
  /** Gives a fork the events up to this time. */
  fork(sourceId: string, targetId: string, cutAt: number): Promise<void>;
}

const MOST_AT_HAND = 16;

/** `changed` is told when there is something new to show. */
export function createTaskGraphs(
  { pathsBesideLogOf }: Pick<Sessions, "pathsBesideLogOf">,
  changed: (sessionId: string) => void = () => {},
): TaskGraphs {
  const pathOf = (sessionId: string) => pathsBesideLogOf(sessionId).graph;
  const logOf = (sessionId: string) => createLineLog(pathOf(sessionId));
  /** By path, the one that was used last at the end. Nobody changes a graph that was loaded. */
  const atHand = new Map<string, { graph: TaskGraph; stamp: string }>();

  function keepAtHand(path: string, graph: TaskGraph, stamp = fileStamp(path)): void {
    atHand.delete(path);
    if (stamp !== undefined) atHand.set(path, { graph, stamp });
    if (atHand.size > MOST_AT_HAND) atHand.delete(atHand.keys().next().value!);
  }

  async function standingIn(sessionId: string) {
    const log: unknown[] = [];
    for await (const lines of logOf(sessionId).readAll()) for (const line of lines) log.push(parseJson(line));
    return standingTaskEvents(log);
  }

  async function load(sessionId: string): Promise<TaskGraph> {
    const path = pathOf(sessionId);
    const stamp = fileStamp(path);
    const known = atHand.get(path);
    const isCurrent = known && known.stamp === stamp;
    const graph = isCurrent ? known.graph : foldTaskGraphEvents((await standingIn(sessionId)).events);
    if (stamp === fileStamp(path)) keepAtHand(path, graph, stamp);
    return graph;
  }
  function append(sessionId: string, ...events: TaskGraphEvent[]): void {
    if (events.length === 0) return;
    const path = pathOf(sessionId);
    const known = atHand.get(path);
    const isCurrent = known?.stamp === fileStamp(path) && !events.some(isHistoryEvent);
    const lines = events.map((event) => JSON.stringify(event));
    logOf(sessionId).append(lines);
    if (known && isCurrent) keepAtHand(path, foldTaskGraphEvents(lines.map(parseJson), known.graph));
    changed(sessionId);
  }

  return {
    load,
    append,
    async followHistory(sessionId, cutAt) {
      const { events, isCut } = await standingIn(sessionId);
      if (cutAt !== undefined && (isCut || events.length > 0)) append(sessionId, historyCutEvent(cutAt, Date.now()));
      if (cutAt === undefined && isCut) append(sessionId, historyRestoredEvent(Date.now()));
    },
    async fork(sourceId, targetId, cutAt) {
      const { events } = await standingIn(sourceId);
      const kept = events.filter(({ timestamp }) => timestamp <= cutAt);
      if (kept.length > 0) logOf(targetId).append(kept.map((event) => JSON.stringify(event)));
      // Who is at work for the source does not work for the fork.
      const { nodes } = await load(targetId);
      const atWork = Object.values(nodes).filter((task) => isDelegatedTask(task) && task.status === "in_progress");
      const cancelled = { type: "task_status_changed", timestamp: Date.now(), payload: { newStatus: "cancelled" } };
      append(targetId, ...atWork.map(({ id: taskId }) => ({ ...cancelled, taskId })));
    },
  };
}
