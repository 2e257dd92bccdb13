import type { ConversationMessage } from "@riziro/shared/messages";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import type { Store } from "../../../state";
import { chatStateOf } from "../state/chat-state";
import { conversationIn, showConversation } from "../state/conversation-entry";

/** From here on the model forgets what was said. The messages stay where they are. */
export async function clearContext(store: Store, conversationId: string): Promise<void> {
  const state = chatStateOf(conversationId);
  const last = store.get(state.messages)?.at(-1);
  if (!last || store.get(state.isReplying)) return;
  const isCleared = await changeDividers(store, conversationId, (dividers) => [
    ...dividers.filter((id) => id !== last.id),
    last.id,
  ]);
  // The line in the conversation may be out of sight, and the key is easily hit.
  if (isCleared)
    toast.info("已清除上下文，之前的消息不再发给模型", {
      id: `context:${conversationId}`,
      action: { label: "撤销", onClick: () => void removeDivider(store, conversationId, last.id) },
    });
}

export async function removeDivider(store: Store, conversationId: string, messageId: string): Promise<void> {
  toast.dismiss(`context:${conversationId}`);
  await changeDividers(store, conversationId, (dividers) => dividers.filter((id) => id !== messageId));
}

/**
 * What was cleared stays so when a question above the line is asked anew. All that hangs under it goes out of sight then, and
 * the line with it, so there is one before the question.
 */
export function clearBefore(store: Store, conversationId: string, { id, parentId }: ConversationMessage): void {
  const dividers = conversationIn(store, conversationId)?.contextDividers ?? [];
  if (!parentId || dividers.length === 0 || dividers.includes(parentId)) return;
  const messages = store.get(chatStateOf(conversationId).branch)?.messages ?? [];
  const place = messages.findIndex((message) => message.id === id);
  // Below a question that is not loaded a line may stand that is not loaded either. One too many can be removed.
  if (place >= 0 && !messages.slice(place).some((message) => dividers.includes(message.id))) return;
  toast.dismiss(`context:${conversationId}`);
  void changeDividers(store, conversationId, () => [...dividers, parentId]);
}

/** Answers whether it has been. */
async function changeDividers(store: Store, id: string, change: (dividers: string[]) => string[]): Promise<boolean> {
  const before = conversationIn(store, id)?.contextDividers ?? [];
  const contextDividers = change(before);
  // At once: a question that is sent with the next key press must not take along what was just cleared.
  showConversation(store, { id, contextDividers });
  try {
    await desktopAPI.updateContextDividers(id, contextDividers);
    return true;
  } catch (error) {
    showConversation(store, { id, contextDividers: before });
    toast.error("上下文没能更改", { description: failureText(error) });
    return false;
  }
}
