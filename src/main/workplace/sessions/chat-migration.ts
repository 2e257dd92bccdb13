/** A conversation goes on as an agent session: its words are copied, and the conversation stays as it is. */
import { randomUUID } from "node:crypto";
import { upgradeLegacyMessage, type SDKMessage } from "@riziro/shared/agent-messages";
import type { ConversationMessage } from "@riziro/shared/conversations";

export function agentMessagesOf(conversation: readonly ConversationMessage[]): SDKMessage[] {
  return conversation
    .filter(({ role, content }) => role !== "system" && content.trim() !== "")
    .map(({ role, content, createdAt, model }) => {
      const uuid = randomUUID();
      return { ...upgradeLegacyMessage({ role, content, createdAt, ...(model && { model }) }), uuid };
    });
}
