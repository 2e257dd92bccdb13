import type { ConversationMeta } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { conversationsAtom, type Store } from "../../../state";

export const conversationIn = (store: Store, conversationId: string) =>
  store.get(conversationsAtom).find(({ id }) => id === conversationId);

export const useConversation = (conversationId: string) =>
  useAtomValue(conversationsAtom).find(({ id }) => id === conversationId);

/** Shows at once what the host has just confirmed; the list follows with the host's next word. */
export function showConversation(
  store: Store,
  changes: Partial<ConversationMeta> & Pick<ConversationMeta, "id">,
): void {
  store.set(conversationsAtom, (list) => list.map((each) => (each.id === changes.id ? { ...each, ...changes } : each)));
}
