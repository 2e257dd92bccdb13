import { isRecord } from "@riziro/shared";
import type { VisualizationRecord } from "@riziro/shared/messages";
import { createContext, use, useEffect, useMemo, useState, type ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import type { TurnStep } from "../agent/model/turn-steps";
import { ChangedVisualization } from "./changed-visualization";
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
 * What these steps have drawn, by the step after which each card stands. Each turn keeps showing what it has drawn, also
 * when a later one changes it.
 */
export function useStepVisualizations(steps: readonly TurnStep[]): (after: readonly TurnStep[]) => ReactNode[] {
  const records = use(VisualizationsContext);
  const places = useMemo(() => (records.length > 0 ? placesOf(records, steps) : []), [records, steps]);
  return (after) =>
    places
      .filter(({ step }) => after.includes(step))
      .map(({ record, isGone }) =>
        isGone ? (
          <ChangedVisualization key={`changed:${record.id}`} record={record} />
        ) : (
          // What was wrong with a revision, or chosen in it, is not so in the next.
          <VisualizationCard key={`visualization:${record.id}:${record.revision}`} record={record} />
        ),
      );
}

function placesOf(records: readonly VisualizationRecord[], steps: readonly TurnStep[]) {
  return records.flatMap((record) => {
    const last = steps.findLast((step) => presentedBy(step)?.id === record.id);
    if (last) {
      const presented = presentedBy(last)!;
      if (presented.recordVersion === record.recordVersion) return [{ step: last, record, isGone: false }];
      // A fork has only the newest revision of its time.
      const isGone = presented.sessionId !== record.sessionId;
      return [{ step: last, record: isGone ? record : { ...record, ...presented }, isGone }];
    }
    const isFromMessage = ({ messageId }: TurnStep) => messageId === record.sourceMessageId;
    const step = steps.find((each) => hasDrawn(each, record)) ?? steps.findLast(isFromMessage);
    return step ? [{ step, record, isGone: false }] : [];
  });
}

const hasDrawn = (step: TurnStep, record: VisualizationRecord): boolean =>
  step.type === "tool" && (step.call.id === record.toolCallId || step.steps.some((inner) => hasDrawn(inner, record)));

type Presented = Pick<
  VisualizationRecord,
  "id" | "sessionId" | "revision" | "recordVersion" | "title" | "summary" | "format"
>;

/** A turn looks through its calls with each piece of its reply. */
const presentedByCalls = new WeakMap<object, Presented | undefined>();

/** What the call has told the agent of. */
function presentedBy(step: TurnStep): Presented | undefined {
  if (step.type !== "tool" || step.call.toolName !== "present_visualization" || !step.call.result) return undefined;
  const { call } = step;
  if (!presentedByCalls.has(call)) presentedByCalls.set(call, recordIn(call.result!));
  return presentedByCalls.get(call);
}

function recordIn(result: string): Presented | undefined {
  try {
    const { visualization } = JSON.parse(result) as { visualization?: unknown };
    if (!isRecord(visualization)) return undefined;
    const { id, sessionId, revision, recordVersion, title, summary, format } = visualization;
    const isWhole = [id, sessionId, revision, title, summary].every((text) => typeof text === "string");
    return isWhole ? ({ id, sessionId, revision, recordVersion, title, summary, format } as Presented) : undefined;
  } catch {
    return undefined;
  }
}
