import {
  answeredCallIdsOf,
  type SDKAssistantMessage,
  type SDKMessage,
  type SDKSystemMessage,
  type SDKUserMessage,
} from "@riziro/shared/agent-messages";
import { carriesToolResult, isGoalNotice, isUserAuthoredMessage } from "./user-text";

export type MessageGroup =
  | { type: "user"; message: SDKUserMessage }
  /** A notice that stands between turns. */
  | { type: "system"; message: SDKSystemMessage }
  | AssistantTurn;

/** All that an agent did between two prompts. */
export interface AssistantTurn {
  type: "assistant-turn";
  assistantMessages: SDKAssistantMessage[];
  /** The assistant's messages, tool results and notices, as they came. */
  turnMessages: SDKMessage[];
  model?: string;
  createdAt?: number;
  /** A background task woke the agent; nobody had asked anything. */
  startsAfterWake?: true;
}

interface GroupingOptions {
  /** System messages that end a turn, beside the one that tells where a task came from. */
  breakingSubtypes?: readonly string[];
}

const defaultBreakingSubtypes = ["compact_boundary", "compacting", "permission_denied"];

/** The conversation as prompts, notices and turns. */
export function groupSdkMessages(
  messages: readonly SDKMessage[],
  defaultModel?: string,
  { breakingSubtypes = defaultBreakingSubtypes }: GroupingOptions = {},
): MessageGroup[] {
  const groups: MessageGroup[] = [];
  let turn: AssistantTurn | undefined;
  let closedTurn: AssistantTurn | undefined;
  let isWoken = false;
  /** A sub-agent works in the background while the person goes on talking: its work belongs to the turn that called it. */
  const callers = new Map<string, AssistantTurn>();

  const append = (group: MessageGroup) => {
    if (turn) groups.push((closedTurn = turn));
    turn = undefined;
    groups.push(group);
  };

  for (const message of messages) {
    const caller = callers.get(callBehind(message) ?? "");
    if (caller && caller !== turn && !message.isReplay) {
      caller.turnMessages.push(message);
      if (message.type === "assistant") caller.assistantMessages.push(message);
      for (const id of callsIn(message)) callers.set(id, caller);
    } else if (isGoalNotice(message) || isUserAuthoredMessage(message)) {
      append({ type: "user", message });
      isWoken = false;
    } else if (message.type === "assistant") {
      if (message.isReplay) continue;
      turn ??= openTurn(message, defaultModel, isWoken);
      isWoken = false;
      turn.assistantMessages.push(message);
      turn.turnMessages.push(message);
      for (const id of callsIn(message)) callers.set(id, turn);
    } else if (message.type === "system" && isBreaking(message, breakingSubtypes)) {
      append({ type: "system", message });
    } else if (turn) {
      if (message.type !== "prompt_suggestion") turn.turnMessages.push(message);
    } else if (message.type === "system" && message.subtype === "task_notification") {
      isWoken = true;
    } else if (carriesToolResult(message) || (message.type === "result" && closedTurn === lastSpoken(groups))) {
      // A notice, or a prompt that was sent in mid-turn, has come between a turn and the end of what it began.
      closedTurn?.turnMessages.push(message);
    }
  }
  if (turn) groups.push(turn);
  return mergeAdjacentTurns(groups);
}

function callsIn(message: SDKMessage): string[] {
  const content = message.type === "assistant" && message.message.content;
  return Array.isArray(content) ? content.flatMap((block) => (block.type === "tool_use" ? block.id : [])) : [];
}

/** The call that a message answers, or that has started the sub-agent which it tells of. */
function callBehind(message: SDKMessage): string | undefined {
  if (message.parent_tool_use_id) return message.parent_tool_use_id;
  if (message.type === "tool_progress") return message.tool_use_id;
  if (message.type === "system") return message.subtype.startsWith("task_") ? message.tool_use_id : undefined;
  return answeredCallIdsOf(message)[0];
}

const lastSpoken = (groups: readonly MessageGroup[]) => groups.findLast(({ type }) => type !== "system");

function isBreaking({ subtype }: SDKSystemMessage, breakingSubtypes: readonly string[]): boolean {
  return subtype === "task_trigger" || breakingSubtypes.includes(subtype);
}

function openTurn(first: SDKAssistantMessage, defaultModel: string | undefined, isWoken: boolean): AssistantTurn {
  return {
    type: "assistant-turn",
    assistantMessages: [],
    turnMessages: [],
    model: first._channelModelId || first.message.model || defaultModel,
    createdAt: first._createdAt,
    ...(isWoken && { startsAfterWake: true }),
  };
}

const separatingSubtypes = ["task_trigger", "compact_boundary", "permission_denied", "compact_skipped"];

/** A turn that only a passing notice had split is one again; the notice then stands behind it. */
function mergeAdjacentTurns(groups: MessageGroup[]): MessageGroup[] {
  const merged: MessageGroup[] = [];
  for (const group of groups) {
    const earlier = group.type === "assistant-turn" && !group.startsAfterWake ? lastOpenTurn(merged) : undefined;
    if (group.type === "assistant-turn" && earlier && earlier.model === group.model) {
      for (const message of group.assistantMessages) earlier.assistantMessages.push(message);
      for (const message of group.turnMessages) earlier.turnMessages.push(message);
    } else merged.push(group);
  }
  return merged;
}

function lastOpenTurn(groups: readonly MessageGroup[]): AssistantTurn | undefined {
  const nearest = groups.findLast(
    (group) => group.type !== "system" || separatingSubtypes.includes(group.message.subtype),
  );
  return nearest?.type === "assistant-turn" ? nearest : undefined;
}
