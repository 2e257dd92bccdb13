/*
 * Feeds the shared message search in stretches, starting from what the store has loaded and going
 * back through the host page by page. Pages read for the search are not put into the store; a
 * chosen hit goes to jumpToMessage.
 */
import { useStore } from "jotai";
import { desktopAPI } from "../../../lib/desktop-api";
import { MessageSearch } from "../../navigation/message-search";
import { STRETCH_LENGTH, type MessageStretch } from "../../navigation/use-all-messages";
import { chatStateOf } from "../state/chat-state";
import { jumpToMessage } from "./jump-to-message";

/** The search through a conversation's active branch. */
export function ChatSearch({ conversationId }: { conversationId: string }) {
  const store = useStore();
  const state = chatStateOf(conversationId);

  // Takes messages oldest first and gives them newest first: [m1, m2, m3] becomes [m3, m2, m1],
  // and earlier asks for what lies before m1. The copy made by toReversed matters, for the first
  // array belongs to the store.
  const stretchOf = (messages: MessageStretch["messages"], hasMore: boolean): MessageStretch => ({
    messages: messages.toReversed(),
    earlier: hasMore ? () => readBefore(messages[0]?.id) : undefined,
  });
  async function readBefore(beforeId: string | undefined): Promise<MessageStretch> {
    const { messages, hasMore } = await desktopAPI.getRecentMessages(conversationId, STRETCH_LENGTH, { beforeId });
    return stretchOf(messages, hasMore);
  }

  return (
    <MessageSearch
      scope="当前分支"
      loaded={() => stretchOf(store.get(state.messages) ?? [], store.get(state.branch)?.hasMore ?? true)}
      onJump={(messageId, query) => void jumpToMessage(store, conversationId, messageId, query)}
    />
  );
}
