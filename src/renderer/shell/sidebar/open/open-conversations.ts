import type { ConversationMeta } from "@riziro/shared/messages";
import type { TabRecord } from "../../../state";
import { moveTab } from "../../tabs";

export interface OpenConversation {
  tabId: string;
  conversation: ConversationMeta;
}

/** The conversations that have a tab, in the order of the tabs. */
export function openConversations(
  tabs: readonly TabRecord[],
  conversations: readonly ConversationMeta[],
): OpenConversation[] {
  const known = new Map(conversations.map((conversation) => [conversation.id, conversation]));
  return tabs.flatMap(({ id, type, sessionId }) => {
    const conversation = type === "chat" && known.get(sessionId);
    if (!conversation) return [];
    known.delete(sessionId);
    return [{ tabId: id, conversation }];
  });
}

export interface DropPlace {
  tabId: string;
  position: "before" | "after";
}

/** The tabs with one of them beside another. Nothing changes when it is there already. */
export function dropTab(tabs: readonly TabRecord[], draggedId: string, { tabId, position }: DropPlace) {
  const target = tabs.filter(({ id }) => id !== draggedId).findIndex(({ id }) => id === tabId);
  return target < 0 ? tabs : moveTab(tabs, draggedId, position === "before" ? target : target + 1);
}
