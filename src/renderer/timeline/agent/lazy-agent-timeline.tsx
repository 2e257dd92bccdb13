/*
 * Wraps the agent timeline, whose code is fetched when it is first rendered, in a place that is
 * told whether the session's run is going.
 */
import { atom, useAtomValue } from "jotai";
import { lazy, useMemo } from "react";
import { agentStateOf } from "../../state/agents";
import { TimelinePlace } from "../timeline-place";
import type { AgentTimelineProps } from "./agent-timeline-props";

const LoadedAgentTimeline = lazy(() => import("./agent-timeline"));

/** An agent's session: prompts, turns, notices and the state of its run. */
export function AgentTimeline(props: AgentTimelineProps) {
  const { sessionId } = props;
  // Derived, so that this component renders again when `running` flips, not on every change of the
  // stream.
  const isRunning = useMemo(() => atom((get) => get(agentStateOf(sessionId).stream).running), [sessionId]);
  return (
    <TimelinePlace key={sessionId} isGrowing={useAtomValue(isRunning)}>
      <LoadedAgentTimeline {...props} />
    </TimelinePlace>
  );
}
