import {
  groupSdkMessages,
  isRelayedUserMessage,
  LABELLED_SUBTYPES,
  type AssistantTurn,
  type MessageGroup,
} from "@riziro/shared/transcripts";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { normalizeMessageProvenance } from "@riziro/shared/provenance";
import { toolOutcomesIn } from "./tool-calls";

/** `interruption` says why the turn ended early. `isContinued`: a compaction parts it from the rest of its work. */
export type TurnItem = AssistantTurn & { key: string; interruption?: string; isContinued?: true };

/** One row of an agent's timeline. */
export type TimelineItem = TurnItem | (Exclude<MessageGroup, AssistantTurn> & { key: string });

/** Makes the rows of a list of messages. A row whose messages are the same as the last time stays the same object. */
export function createItemBuilder(): (messages: readonly SDKMessage[], sessionModelId?: string) => TimelineItem[] {
  let known = new Map<string, TimelineItem>();
  return (messages, sessionModelId) => {
    const items = buildTimelineItems(messages, sessionModelId).map((item) => {
      const before = known.get(item.key);
      return before && isSameTimelineItem(before, item) ? before : item;
    });
    known = new Map(items.map((item) => [item.key, item]));
    return items;
  };
}

function buildTimelineItems(messages: readonly SDKMessage[], sessionModelId?: string): TimelineItem[] {
  const items: TimelineItem[] = [];
  const keys = new Set<string>();
  const options = { breakingSubtypes: [...LABELLED_SUBTYPES, "compact_noop"] };
  for (const group of groupSdkMessages(dedupeTaskTriggerNotices(messages), sessionModelId, options)) {
    const last = items.at(-1);
    const isInterruption = group.type === "system" && group.message.subtype === "interruption_record";
    // The first says how the turn ended. What comes behind it is news of its own.
    if (isInterruption && last?.type === "assistant-turn" && !last.interruption) {
      last.interruption = group.message.message || "任务中断";
      continue;
    }
    if (group.type === "assistant-turn") markIfContinued(items);
    const first = group.type === "assistant-turn" ? group.assistantMessages[0]! : group.message;
    const key = first.uuid && !keys.has(first.uuid) ? first.uuid : fallbackKeyOf(first);
    keys.add(key);
    items.push({ ...group, key });
  }
  return items;
}

/** Another turn follows these items. Was the last one in the middle of its work when a compaction closed it? */
function markIfContinued(items: readonly TimelineItem[]): void {
  const place = items.findLastIndex(({ type }) => type !== "system");
  const turn = items[place];
  if (turn?.type !== "assistant-turn" || turn.turnMessages.findLast(({ type }) => type !== "system")?.type !== "user")
    return;
  const isBoundary = (item: TimelineItem) => item.type === "system" && item.message.subtype === "compact_boundary";
  if (items.slice(place).some(isBoundary) && !awaitsSubAgent(turn)) turn.isContinued = true;
}

/** No other call is open when a compaction comes. */
function awaitsSubAgent({ assistantMessages, turnMessages }: AssistantTurn): boolean {
  const outcomes = toolOutcomesIn(turnMessages);
  return assistantMessages.some(
    ({ message: { content }, parent_tool_use_id: parent }) =>
      !parent &&
      Array.isArray(content) &&
      content.some((block) => block.type === "tool_use" && !outcomes.has(block.id)),
  );
}

function isSameTimelineItem(a: TimelineItem, b: TimelineItem): boolean {
  if (a.type !== "assistant-turn" || b.type !== "assistant-turn") {
    return a.type !== "assistant-turn" && b.type !== "assistant-turn" && a.message === b.message;
  }
  return (
    a.model === b.model &&
    a.interruption === b.interruption &&
    a.isContinued === b.isContinued &&
    a.turnMessages.length === b.turnMessages.length &&
    a.turnMessages.every((message, index) => message === b.turnMessages[index])
  );
}

const fallbackKeys = new WeakMap<SDKMessage, string>();
let lastFallback = 0;

/** Lines of old logs have no id. */
export function fallbackKeyOf(message: SDKMessage): string {
  if (!fallbackKeys.has(message)) fallbackKeys.set(message, `${message.type}-${++lastFallback}`);
  return fallbackKeys.get(message)!;
}

const isTriggerNotice = (message: SDKMessage) => message.type === "system" && message.subtype === "task_trigger";

function taskTriggerKey(message: SDKMessage): string | undefined {
  const { runId, triggerId } = normalizeMessageProvenance(message._provenance) ?? {};
  return triggerId && JSON.stringify([runId, triggerId]);
}

/** A relayed prompt says itself where it came from. */
function dedupeTaskTriggerNotices(messages: readonly SDKMessage[]): readonly SDKMessage[] {
  if (!messages.some(isTriggerNotice)) return messages;
  const relayed = new Set(messages.filter(isRelayedUserMessage).flatMap((prompt) => taskTriggerKey(prompt) ?? []));
  return messages.filter((message) => !isTriggerNotice(message) || !relayed.has(taskTriggerKey(message) ?? ""));
}
