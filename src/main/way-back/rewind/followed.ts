/** Tells everybody who keeps something of a session's turns which of them have gone, or are there again. */
import { callIdsOf, beginsTurn, runOf, timeOfCut, type SDKMessage } from "@riziro/shared/agent-messages";
import type { RewindPlan } from "@riziro/shared/messages";
import type { TurnMarks } from "../../workplace/sessions";
import type { RewindPorts } from "./ports";

interface Change {
  /** By which the undo of a rewind finds it. */
  id: string;
  plan: RewindPlan;
  /** The log as it is with these turns. */
  messages: readonly SDKMessage[];
  isUndo: boolean;
  /** Otherwise it has stayed as it was. */
  isOfConversation: boolean;
  /** Those that were written or removed; undefined when nobody has touched any. */
  files: readonly string[] | undefined;
}

export async function tellChange({ sessions }: RewindPorts, change: Change): Promise<void> {
  const { id, plan, messages, isUndo, isOfConversation, files } = change;
  const keptCount = keptCountOf(messages, plan);
  const known = isUndo ? messages : messages.slice(0, keptCount);
  await sessions.followRewind({
    sessionId: plan.sessionId,
    id,
    isUndo,
    turns: marksOf(messages, plan),
    conversation: isOfConversation
      ? { callIds: new Set(known.flatMap(callIdsOf)), cutAt: isUndo ? undefined : timeOfCut(messages, keptCount) }
      : undefined,
    files,
  });
}

export function keptCountOf(messages: readonly SDKMessage[], { conversation }: RewindPlan): number {
  if (!conversation) return messages.length;
  if (conversation.keptCount !== undefined) return conversation.keptCount;
  return messages.findIndex(({ uuid }) => uuid !== undefined && uuid === conversation.keepThroughMessageUuid) + 1;
}

/** A rewind of files takes back whole turns; one of the conversation can part one. */
export function marksOf(messages: readonly SDKMessage[], plan: RewindPlan): TurnMarks {
  const begun = new Set(plan.shadowTurns);
  const runsOfFiles = new Set(messages.flatMap((each) => (begun.has(each.uuid ?? "") ? (runOf(each) ?? []) : [])));
  const keptCount = keptCountOf(messages, plan);
  const isGoing = (message: SDKMessage, place: number) =>
    plan.conversation ? place >= keptCount : runsOfFiles.has(runOf(message) ?? "");
  const going = messages.filter(isGoing);
  const staying = new Set(messages.filter((message, place) => !isGoing(message, place)).map(runOf));
  return {
    promptIds: going.flatMap((message) => (beginsTurn(message) ? (message.uuid ?? []) : [])),
    runIds: [...new Set(going.flatMap((message) => runOf(message) ?? []))].filter((run) => !staying.has(run)),
    callIds: going.flatMap(callIdsOf),
  };
}
