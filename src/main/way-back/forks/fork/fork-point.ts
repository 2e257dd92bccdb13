import { isMainReply, type SDKMessage } from "@riziro/shared/agent-messages";
import { resultsIn } from "../conversation/cut-point";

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
