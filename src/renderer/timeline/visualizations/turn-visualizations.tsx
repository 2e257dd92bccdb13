import type { VisualizationRecord } from "@riziro/shared/messages";
import { createContext, use, useEffect, useMemo, useState, type ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import type { TurnStep } from "../agent/model/turn-steps";
import { ResultFetcher } from "../agent/rows/externalized-notice";
import { ChangedVisualization } from "./changed-visualization";
import { VisualizationCard } from "./visualization-card";
import { placesOf } from "./visualization-places";

/** All that the session's agent has drawn, oldest first. */
export const VisualizationsContext = createContext<readonly VisualizationRecord[]>([]);

export function useVisualizations(sessionId: string): readonly VisualizationRecord[] {
  const [records, setRecords] = useState<readonly VisualizationRecord[]>([]);
  useEffect(
    () =>
      followHost<readonly VisualizationRecord[]>({
        name: "可视化",
        isOfSession: true,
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
 * What these steps have drawn, by the step after which each card stands. Each turn keeps showing what it has drawn, also
 * when a later one changes it.
 */
export function useStepVisualizations(steps: readonly TurnStep[]): (after: readonly TurnStep[]) => ReactNode[] {
  const records = use(VisualizationsContext);
  const places = useMemo(() => (records.length > 0 ? placesOf(records, steps) : []), [records, steps]);
  return (after) =>
    places
      .filter(({ step }) => after.includes(step))
      .map(({ record, isGone, cutResult }) =>
        cutResult ? (
          <ResultFetcher key={`fetched:${record.id}`} message={cutResult} />
        ) : isGone ? (
          <ChangedVisualization key={`changed:${record.id}`} record={record} />
        ) : (
          // A fault in one revision, or a choice made there, does not hold for the next.
          <VisualizationCard key={`visualization:${record.id}:${record.revision}`} record={record} />
        ),
      );
}
