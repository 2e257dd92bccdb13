import { isRecord } from "@riziro/shared";
import type { VisualizationRecord } from "@riziro/shared/messages";
import { createContext, use, useEffect, useMemo, useState } from "react";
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

/** They stand where they were first shown, also when a later turn has changed them. */
export function TurnVisualizations({ steps }: { steps: readonly TurnStep[] }) {
  const records = use(VisualizationsContext);
  const shown = useMemo(() => (records.length > 0 ? visualizationsOf(records, steps) : []), [records, steps]);
  return shown.map((record) => <VisualizationCard key={record.id} record={record} />);
}

function visualizationsOf(records: readonly VisualizationRecord[], steps: readonly TurnStep[]): VisualizationRecord[] {
  const messages = new Set<string>();
  const calls = new Set<string>();
  const announced = new Set<unknown>();
  const look = (step: TurnStep) => {
    messages.add(step.messageId);
    if (step.type !== "tool") return;
    calls.add(step.call.id);
    if (step.call.toolName === "present_visualization") announced.add(createdBy(step.call.result));
    step.steps.forEach(look);
  };
  steps.forEach(look);
  return records.filter(
    ({ id, toolCallId, sourceMessageId = "" }) =>
      messages.has(sourceMessageId) || calls.has(toolCallId) || announced.has(id),
  );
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
