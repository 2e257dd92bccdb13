/** Where a target parts a session's log, and which turns' files go back with what lies behind that place. */
import { groupPreviewText } from "@riziro/shared/transcripts";
import { beginsTurn, isTaskEnd, runOf, type SDKMessage } from "@riziro/shared/agent-messages";
import type { RewindTarget } from "@riziro/shared/messages";

interface Cut {
  /** So many messages stay. */
  keptCount: number;
  /** The beginnings of the prompts that go. */
  prompts: string[];
  /** The turns whose files go back, oldest first. Those that called no tool have changed none. */
  turnIds: string[];
  /** The first of them began before the cut. Its files can only go back whole. */
  splitsTurn: boolean;
}

const PREVIEW_LENGTH = 120;

/** The end of a background task begins a turn too, and no prompt follows it. */
const isPrompt = (message: SDKMessage) => beginsTurn(message) && !isTaskEnd(message);
const isTrigger = (message: SDKMessage) => message.type === "system" && message.subtype === "task_trigger";
const isSameRun = (one: SDKMessage, other: SDKMessage) => Boolean(runOf(one)) && runOf(one) === runOf(other);
const callsTool = (message: SDKMessage) =>
  message.type === "assistant" && message.message.content.some(({ type }) => type === "tool_use");

/** Undefined when the target is not in the log. */
export function findCut(messages: readonly SDKMessage[], target: RewindTarget): Cut | undefined {
  const keptCount = keptCountOf(messages, target);
  if (keptCount === undefined) return undefined;

  const starts = new Set<number>();
  let start: number | undefined;
  for (const [place, message] of messages.entries()) {
    // What the person adds while a run goes on belongs to the turn that began the run.
    if (beginsTurn(message) && !(start !== undefined && isSameRun(message, messages[start]!))) start = place;
    if (place >= keptCount && start !== undefined && callsTool(message)) starts.add(start);
  }
  return {
    keptCount,
    prompts: messages.slice(keptCount).flatMap(previewOf),
    turnIds: [...starts].map((place) => messages[place]!.uuid ?? ""),
    splitsTurn: [...starts].some((place) => place < keptCount),
  };
}

function keptCountOf(messages: readonly SDKMessage[], target: RewindTarget): number | undefined {
  if (target.kind === "session-start") return 0;
  const wanted = target.kind === "message" ? target.messageUuid : target.turnId;
  const place = messages.findIndex(({ uuid }) => uuid === wanted);
  if (place < 0 || (target.kind !== "message" && !beginsTurn(messages[place]!))) return undefined;
  const before = messages[place - 1];
  if (target.kind === "before-turn") return before && isTrigger(before) && !beginsTurn(before) ? place - 1 : place;

  // A message keeps what only closes it: the results of its calls, its run's figures, the mark of a stop.
  const isReply = (message: SDKMessage) => message.type === "assistant" && !message.parent_tool_use_id;
  const goes = (message: SDKMessage) =>
    target.kind === "message"
      ? isPrompt(message) || isTrigger(message) || isReply(message)
      : (isPrompt(message) || isTrigger(message)) && !isSameRun(message, messages[place]!);
  const next = messages.findIndex((message, at) => at > place && goes(message));
  return next < 0 ? messages.length : next;
}

function previewOf(message: SDKMessage): string[] {
  if (message.type !== "user" || !isPrompt(message)) return [];
  return [groupPreviewText({ type: "user", message }).slice(0, PREVIEW_LENGTH)];
}
