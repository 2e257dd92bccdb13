import type { RecentMessages } from "@riziro/shared/messages";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { markCore, type Store } from "../../../state";
import { chatStateOf, type ChatState } from "./chat-state";
import { withEarlier, withNewest } from "./loaded-branch";
import { dropWaitingPieces } from "./reply-pieces";

/** A few screens: enough to begin with, and little to draw. */
const NEWEST = 30;
const EARLIER = 60;

/** Shows the conversation as the host has it now, with a reply that is being written. A failure is shown, not thrown. */
export async function readNewest(store: Store, conversationId: string): Promise<void> {
  const state = chatStateOf(conversationId);
  const reading = ++state.reading;
  const isSameCore = markCore(store);
  const isCurrent = () => reading === state.reading && isSameCore();
  try {
    const page = await desktopAPI.getRecentMessages(conversationId, NEWEST, { followsReply: true });
    if (!isCurrent()) return;
    store.set(state.readFailure, null);
    store.set(state.branch, (held) => withNewest(held, page));
    dropWaitingPieces(conversationId);
    settleReply(store, state, page);
  } catch (error) {
    if (!isCurrent()) return;
    store.set(state.readFailure, failureText(error, "读取最近消息失败"));
    store.set(state.error, (shown) => store.get(state.reply)?.error ?? shown);
  }
}

function settleReply(store: Store, state: ChatState, { reply, messages }: RecentMessages): void {
  if (reply) return store.set(state.reply, { ...reply, streaming: true });
  const error = store.get(state.reply)?.error;
  // What could not be stored stays on the screen, where it can still be copied.
  if (error !== undefined && messages.at(-1)?.error !== error) store.set(state.error, error);
  else store.set(state.reply, null);
}

export async function readEarlier(store: Store, conversationId: string): Promise<void> {
  const { branch, excerpt } = chatStateOf(conversationId);
  const shown = store.get(excerpt) ? excerpt : branch;
  const beforeId = store.get(shown)?.messages[0]?.id;
  if (!beforeId) return;
  const page = await desktopAPI.getRecentMessages(conversationId, EARLIER, { beforeId });
  store.set(shown, (held) => held && withEarlier(held, beforeId, page));
}
