import { atom, useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import type { Store } from "../../../state";
import { pathVia, showBranch } from "../message-actions";
import { chatStateOf } from "../state/chat-state";
import { readUnloaded } from "./branch-outline";
import { jumpToMessage } from "./jump-to-message";

interface FoundMessage {
  conversationId: string;
  messageId: string;
  query: string;
}

/** What the user has chosen in the search through all conversations, until its conversation shows it. */
export const foundMessageAtom = atom<FoundMessage | null>(null);

export function useFoundMessage(conversationId: string, isLoaded: boolean): void {
  const store = useStore();
  const found = useAtomValue(foundMessageAtom);
  useEffect(() => {
    if (!isLoaded || found?.conversationId !== conversationId) return;
    store.set(foundMessageAtom, null);
    show(store, found).catch((error: unknown) =>
      toast.error("没能跳转到这条消息", { description: failureText(error) }),
    );
  }, [store, found, conversationId, isLoaded]);
}

/** The search reads all branches. Going to another one would end a reply that is being written. */
async function show(store: Store, { conversationId, messageId, query }: FoundMessage): Promise<void> {
  const state = chatStateOf(conversationId);
  const isIt = ({ id }: { id: string }) => id === messageId;
  const isOnBranch =
    store.get(state.branch)?.messages.some(isIt) || (await readUnloaded(store, conversationId)).some(isIt);
  if (!isOnBranch && !store.get(state.isReplying)) {
    await showBranch(store, conversationId, await pathVia(conversationId, messageId));
  }
  await jumpToMessage(store, conversationId, messageId, query);
}
