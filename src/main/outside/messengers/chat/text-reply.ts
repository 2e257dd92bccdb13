/** A turn as a chat without cards sees it: the agent's words, when it has finished. */
import type { AgentStreamPayload, RunCompletion } from "@riziro/shared/messages";
import type { TurnReply } from "../platform";

export function createTextReply(say: (text: string) => Promise<void>): TurnReply {
  /** What the agent has said since the chat heard of it last. */
  let text = "";
  let isStopped = false;
  let hasAnswered = false;
  return {
    hear(payload) {
      text += textSaidIn(payload);
    },
    stopped() {
      isStopped = true;
    },
    async end(completion) {
      const said = text.trim();
      text = "";
      // Work that went on in the background may end without a word.
      const isSilent = isStopped || (hasAnswered && !said && completion.outcomeStatus !== "failed");
      hasAnswered = true;
      if (!isSilent) await say(replyOf(completion, said));
    },
    refused: say,
  };
}

/** Of the agent itself, not of those who work for it. */
export function textSaidIn(payload: AgentStreamPayload): string {
  if (payload.kind !== "sdk_message" || payload.message.type !== "assistant") return "";
  const { _partial, _errorCode, parent_tool_use_id, error, message } = payload.message;
  if (_partial || _errorCode || parent_tool_use_id || error) return "";
  return message.content.map((block) => (block.type === "text" ? block.text : "")).join("");
}

export const failureOf = ({ resultErrors, endReasonLabel }: RunCompletion) =>
  resultErrors?.[0] ?? endReasonLabel ?? "执行出错";

function replyOf(completion: RunCompletion, said: string): string {
  const { outcomeStatus, endReasonLabel, stoppedByUser } = completion;
  if (outcomeStatus === "failed") return `❌ Agent 错误: ${failureOf(completion)}`;
  if (stoppedByUser || outcomeStatus === "stopped") return `${said}\n\n⏹️ ${endReasonLabel ?? "Agent 已停止"}`.trim();
  return said || "✅ Agent 已完成（无文本输出）";
}
