/*
 * Keeps a session's graph, or its summary, in step with the host. Both hooks hand followHost a
 * loader and a subscription, and onGraphChange asks for a reload when the stream reports a changed
 * graph for that session. The full graph is also read again when a refresh is requested or a run
 * starts or ends.
 */
import type { HarnessTaskView, TaskGraph, TaskGraphSummary } from "@riziro/shared/messages";
import { atom, useAtomValue } from "jotai";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { followHost } from "../../../lib/follow-host";
import { agentStateOf } from "../../../state/agents";

/** The session whose graph is open. */
export const openedGraphAtom = atom<string | null>(null);

function onGraphChange(sessionId: string, reload: () => void): () => void {
  return desktopAPI.onAgentStreamEvent((heard) => {
    const { payload } = heard;
    // The kind is checked first, since the event is read only from payloads of that kind.
    const isChange = payload.kind === "riziro_event" && payload.event.type === "task_graph_changed";
    // The stream carries events with their own session ids, so changes in other sessions are
    // passed over.
    if (isChange && heard.sessionId === sessionId) reload();
  });
}

/** Null while the session has no tasks. */
export function useTaskGraphSummary(sessionId: string): TaskGraphSummary | null {
  const [summary, setSummary] = useState<TaskGraphSummary | null>(null);
  useEffect(
    () =>
      followHost({
        name: "任务图概要",
        isOfSession: true,
        load: () => desktopAPI.getGraphSummary(sessionId),
        subscribe: (_, reload) => onGraphChange(sessionId, reload),
        take: setSummary,
      }),
    [sessionId],
  );
  return summary;
}

interface LoadedGraph {
  graph: TaskGraph | null;
  /** Of tasks whose results were looked at. */
  harness: HarnessTaskView | null;
}

/** `refreshes` counts how often the person has asked to read it anew. */
export function useTaskGraph(sessionId: string, refreshes: number) {
  // Undefined until the first successful read, which differs from a loaded value whose graph is
  // null: that one means there are no tasks.
  const [loaded, setLoaded] = useState<LoadedGraph>();
  const [failure, setFailure] = useState<string>();
  const isRunning = useAtomValue(agentStateOf(sessionId).stream).running;
  useEffect(
    () =>
      followHost<LoadedGraph>({
        name: "任务图",
        isOfSession: true,
        // The graph is required and the harness view is not. If the snapshot fails, the graph is
        // shown with a null harness; if the graph fails, the whole load rejects.
        load: async () => ({
          graph: await desktopAPI.getGraph(sessionId),
          harness: await desktopAPI.getPiHarnessSnapshot(sessionId).catch(() => null),
        }),
        subscribe: (_, reload) => onGraphChange(sessionId, reload),
        take(value) {
          setLoaded(value);
          // Success clears the earlier failure, so the owner stops treating its graph as outdated.
          setFailure(undefined);
        },
        // The loaded value is left as it was, which lets the owner go on showing the last graph.
        failed: (error) => setFailure(failureText(error)),
      }),
    // The proofs of a run are there when it has ended.
    [sessionId, refreshes, isRunning],
  );
  return { loaded, failure };
}
