import { lazy, Suspense } from "react";
import type { AgentTimelineProps } from "./agent-timeline-props";

const LoadedAgentTimeline = lazy(() => import("./agent-timeline"));

/** An agent's session: prompts, turns, notices and the state of its run. Loaded with the first session that is shown. */
export function AgentTimeline(props: AgentTimelineProps) {
  return (
    <Suspense fallback={<div className="min-h-0 flex-1" />}>
      <LoadedAgentTimeline key={props.sessionId} {...props} />
    </Suspense>
  );
}
