import type { SDKMessage } from "@riziro/shared/agent-messages";
import { isMainReply, resultsIn } from "../conversation/cut-point";

/** The messages that a fork at this one begins with; without one, all. */
export function messagesThrough(log: readonly SDKMessage[], uuid: string | undefined): SDKMessage[] {
  if (!uuid) return [...log];
  let last = log.findIndex((message) => message.uuid === uuid);
  const chosen = log[last];
  if (!chosen) throw new Error("未在会话历史中找到指定的消息，可能消息已被清理或截断");
  if (chosen.type === "assistant" && chosen.parent_tool_use_id) {
    last = log.slice(0, last).findLastIndex(isMainReply);
    if (last < 0) throw new Error("选中的是子代理执行过程中的消息，且向前找不到可分叉的主对话消息");
    console.info(`[Agent 会话] fork 目标消息 ${uuid} 属于 sub-agent，自动回溯到主线消息 ${log[last]!.uuid}`);
  }
  // A call goes with its result, and a turn with the word that it has ended.
  const end = log.findIndex(
    (message, place) => place > last && message.type !== "result" && resultsIn(message).length === 0,
  );
  return log.slice(0, end < 0 ? undefined : end);
}

/** A copy in which every path into one folder leads into another. */
export function withPathsMoved<Value>(value: Value, from: string, to: string): Value {
  if (typeof value === "string") return value.replaceAll(from, () => to) as Value;
  if (Array.isArray(value)) return value.map((one: unknown) => withPathsMoved(one, from, to)) as Value;
  if (typeof value !== "object" || value === null) return value;
  // The provider has signed these words, and refuses them when they are changed.
  if ((value as { type?: unknown }).type === "thinking") return value;
  const entries = Object.entries(value).map(([key, one]) => [key, withPathsMoved(one, from, to) as unknown]);
  return Object.fromEntries(entries) as Value;
}
