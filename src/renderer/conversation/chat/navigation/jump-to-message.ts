/**
 * The way to a message that is not loaded. Loading all that lies between would cost as much as the conversation is
 * long, so a stretch around it is shown in place of the newest messages, and joins them when it has grown up to them.
 */
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import type { ListedMessage } from "../../../timeline/one-line/message-line";
import type { Store } from "../../../state";
import { requestFollowAtom, revealRequestAtom } from "../../../timeline";
import { chatStateOf, type ChatState } from "../state/chat-state";
import { withEarlier, type LoadedBranch } from "../state/loaded-branch";
import { readUnloaded } from "./branch-outline";

/** More than a screen on either side, and little to draw. */
const BEFORE = 14;
const AFTER = 24;

/** Of several jumps only the last may show what it got. */
let jumps = 0;

/** `query` is marked in the message. A failure is told, not thrown. */
export async function jumpToMessage(store: Store, conversationId: string, messageId: string, query?: string) {
  const state = chatStateOf(conversationId);
  const jump = ++jumps;
  const holds = (part: LoadedBranch | null) => part?.messages.some(({ id }) => id === messageId);
  try {
    if (holds(store.get(state.branch))) store.set(state.excerpt, null);
    else if (!holds(store.get(state.excerpt))) {
      const unloaded = await readUnloaded(store, conversationId);
      const place = unloaded.findIndex(({ id }) => id === messageId);
      if (place < 0) throw new Error("它已经不在当前分支里");
      const stretch = await readStretch(
        conversationId,
        unloaded,
        Math.max(0, place - BEFORE),
        place + AFTER,
        store.get(state.branch),
      );
      if (jump !== jumps || !stretch) return;
      show(store, state, stretch);
    }
    store.set(revealRequestAtom, { messageId, query });
  } catch (error) {
    toast.error("没能跳转到这条消息", { description: failureText(error) });
  }
}

/** Makes the stretch that is shown longer at its end. */
export async function readLater(store: Store, conversationId: string): Promise<void> {
  const state = chatStateOf(conversationId);
  const unloaded = await readUnloaded(store, conversationId);
  const lastId = store.get(state.excerpt)?.messages.at(-1)?.id;
  const from = unloaded.findIndex(({ id }) => id === lastId) + 1;
  if (from === 0 || from === unloaded.length) return store.set(state.excerpt, null);
  const later = await readStretch(conversationId, unloaded, from, from + AFTER, store.get(state.branch));
  const excerpt = store.get(state.excerpt);
  if (later && excerpt && excerpt.messages.at(-1)?.id === lastId) show(store, state, joined(excerpt, later));
}

export function returnToNewest(store: Store, conversationId: string): void {
  jumps++;
  store.set(chatStateOf(conversationId).excerpt, null);
  store.set(requestFollowAtom, conversationId);
}

async function readStretch(
  conversationId: string,
  unloaded: readonly ListedMessage[],
  from: number,
  atLeastTo: number,
  branch: LoadedBranch | null,
): Promise<LoadedBranch | undefined> {
  let to = Math.min(atLeastTo, unloaded.length);
  // A question at the end would look as if it had never been answered.
  if (to < unloaded.length && unloaded[to - 1]?.role === "user") to++;
  const beforeId = (unloaded[to] ?? branch?.messages[0])?.id;
  if (!beforeId) return undefined;
  const {
    messages,
    hasMore,
    versions = {},
  } = await desktopAPI.getRecentMessages(conversationId, to - from, { beforeId });
  return { messages, hasMore, versions };
}

function show(store: Store, state: ChatState, stretch: LoadedBranch): void {
  const branch = store.get(state.branch);
  const touches = branch && branch.messages[0]?.parentId === stretch.messages.at(-1)?.id;
  if (touches) store.set(state.branch, joined(stretch, branch));
  store.set(state.excerpt, touches ? null : stretch);
}

const joined = (earlier: LoadedBranch, later: LoadedBranch) => withEarlier(later, later.messages[0]!.id, earlier);
