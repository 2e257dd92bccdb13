import type { ChatAttachment, ChatSendRequest, ConversationMessage } from "@riziro/shared/messages";

const needed = ["conversationId", "runId", "channelId", "modelId", "userMessage"] as const;

/** What a page wants to send, or the reason why that is nothing to send. */
export function checkedSendRequest(input: ChatSendRequest): ChatSendRequest {
  const isWhole = needed.every(
    (field) => typeof input?.[field] === "string" && (input[field] || field === "userMessage"),
  );
  const { attachments = [] } = input ?? {};
  if (!isWhole || !Array.isArray(attachments)) throw new Error("要发送的消息不完整，请重试");
  if (!input.userMessage.trim() && attachments.length === 0 && !input.pendingUserMessageId) {
    throw new Error("消息不能为空");
  }
  return input;
}

type Edit = Pick<ConversationMessage, "role" | "content" | "attachments">;

/** A page may put another question beside a message; replies come from models only. */
export function checkedEdit(input: Edit, attachments: ChatAttachment[]): Edit {
  if (input?.role !== "user" || typeof input.content !== "string") throw new Error("要发送的消息不完整，请重试");
  if (!input.content.trim() && attachments.length === 0) throw new Error("消息不能为空");
  return { role: "user", content: input.content, ...(attachments.length > 0 && { attachments }) };
}
