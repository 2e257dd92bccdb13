/*
 * Builds the actions for a conversation's messages: resending is offered only if a handler was
 * passed, and a deletion waits for the host before the messages are reloaded.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { toast } from "sonner";
import { desktopAPI } from "../lib/desktop-api";
import type { MessageActions } from "../timeline";

interface Ports {
  resend: ((question: ConversationMessage) => void) | undefined;
  reload(): void;
}

export function createMessageActions(conversationId: string, { resend, reload }: Ports): MessageActions {
  return {
    ...(resend && { onResend: resend }),
    async onDelete(messageId) {
      try {
        await desktopAPI.deleteMessage(conversationId, messageId);
      } catch (error) {
        toast.error("删除消息失败", { description: error instanceof Error ? error.message : String(error) });
      }
      // Reached after a failed deletion too.
      reload();
    },
  };
}
