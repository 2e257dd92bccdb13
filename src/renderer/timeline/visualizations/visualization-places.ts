/** Where in a turn each visualization stands, and with which of its revisions. */
import { isRecord } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { nameWithOwner } from "@riziro/shared/core-target";
import type { VisualizationRecord } from "@riziro/shared/messages";
import type { TurnStep } from "../agent/model/turn-steps";

interface Place {
  step: TurnStep;
  record: VisualizationRecord;
  isGone: boolean;
  /** Only the whole result names the revision. */
  cutResult?: SDKMessage | undefined;
}

export function placesOf(records: readonly VisualizationRecord[], steps: readonly TurnStep[]): Place[] {
  return records.flatMap((record): Place[] => {
    const cut = record.recordVersion > 1 && steps.findLast((step) => cutPresentationOf(step, record.id));
    if (cut) return [{ step: cut, record, isGone: false, cutResult: cutPresentationOf(cut, record.id) }];
    const last = steps.findLast((step) => presentedBy(step)?.id === record.id);
    if (last) {
      const presented = presentedBy(last)!;
      if (presented.recordVersion === record.recordVersion) return [{ step: last, record, isGone: false }];
      // A fork has only the newest revision of its time. On a Core agents hear of sessions by the names that it knows.
      const { sessionId } = record;
      const isGone = presented.sessionId !== nameWithOwner(sessionId);
      return [{ step: last, record: isGone ? record : { ...record, ...presented, sessionId }, isGone }];
    }
    const isFromMessage = ({ messageId }: TurnStep) => messageId === record.sourceMessageId;
    const step = steps.find((each) => hasDrawn(each, record)) ?? steps.findLast(isFromMessage);
    return step ? [{ step, record, isGone: false }] : [];
  });
}

const hasDrawn = (step: TurnStep, record: VisualizationRecord): boolean =>
  step.type === "tool" && (step.call.id === record.toolCallId || step.steps.some((inner) => hasDrawn(inner, record)));

/** The id stands at the beginning, which is always there. */
function cutPresentationOf(step: TurnStep, id: string): SDKMessage | undefined {
  if (step.type !== "tool" || step.call.toolName !== "present_visualization") return undefined;
  const isOfIt = step.call.result?.includes(`"id": "${id}"`) && !step.cutResult?._unresolvedBlobs;
  return isOfIt ? step.cutResult : undefined;
}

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
