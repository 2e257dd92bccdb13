import { isRecord } from "@riziro/shared";
import type { VisualizationRecord } from "@riziro/shared/messages";
import { createContext, use, useEffect, useMemo, useState, type ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import type { TurnStep } from "../agent/model/turn-steps";
import { VisualizationCard } from "./visualization-card";

/** All that the session's agent has drawn, oldest first. */
export const VisualizationsContext = createContext<readonly VisualizationRecord[]>([]);

export function useVisualizations(sessionId: string): readonly VisualizationRecord[] {
  const [records, setRecords] = useState<readonly VisualizationRecord[]>([]);
  useEffect(
    () =>
      followHost<readonly VisualizationRecord[]>({
        name: "可视化",
        load: () => desktopAPI.listVisualizations(sessionId),
        subscribe: (_, reload) =>
          desktopAPI.onAgentStreamEvent(({ sessionId: id, payload }) => {
            const isNews = payload.kind === "riziro_event" && payload.event.type === "visualization_updated";
            if (id === sessionId && isNews) reload();
          }),
        take: setRecords,
      }),
    [sessionId],
  );
  return records;
}

/**
 * The cards of what these steps have drawn, by the step after which each stands. They stay there when a later turn has
 * changed them.
 */
export function useStepVisualizations(steps: readonly TurnStep[]): (after: readonly TurnStep[]) => ReactNode[] {
  const records = use(VisualizationsContext);
  const places = useMemo(() => (records.length > 0 ? placesOf(records, steps) : []), [records, steps]);
  return (after) =>
    places
      .filter(({ step }) => after.includes(step))
      .map(({ record }) => <VisualizationCard key={`visualization:${record.id}`} record={record} />);
}

function placesOf(records: readonly VisualizationRecord[], steps: readonly TurnStep[]) {
  return records.flatMap((record) => {
    const step = steps.find((each) => hasDrawn(each, record)) ?? steps.findLast(isFrom(record.sourceMessageId));
    return step ? [{ step, record }] : [];
  });
}

const isFrom = (messageId: string | undefined) => (step: TurnStep) => step.messageId === messageId;

function hasDrawn(step: TurnStep, record: VisualizationRecord): boolean {
  if (step.type !== "tool") return false;
  const { id, toolName, result } = step.call;
  const isItsCall =
    id === record.toolCallId || (toolName === "present_visualization" && createdBy(result) === record.id);
  return isItsCall || step.steps.some((inner) => hasDrawn(inner, record));
}

/** The id of what the call has drawn. One that only changed something has no card of its own. */
function createdBy(result = ""): unknown {
  try {
    const { visualization } = JSON.parse(result) as { visualization?: unknown };
    return isRecord(visualization) && visualization.recordVersion === 1 ? visualization.id : undefined;
  } catch {
    return undefined;
  }
}
