import { resolveSessionStorePaths } from "@riziro/session-store/root";
import { rebuildSessionIndex } from "@riziro/session-store/sessions";
import { createSessions } from "../sessions";
import type { Base } from "./base";
import type { ChatArea } from "./chat";

export type SessionsArea = ReturnType<typeof wireSessions>;

export function wireSessions(base: Base, chat: ChatArea) {
  const { layout, core, scopedMessages, catalogChanged } = base;
  const sessions = createSessions({
    layout,
    isOwnedByCore: core.ownsBusinessData,
    countArchivedConversations: chat.conversations.countArchivedConversations,
    listUnreadable: () => void recoverList(),
  });
  const recoverList = (): Promise<void> =>
    base.recoverList({
      name: "Agent 会话",
      read: sessions.index.read,
      rebuild: () => rebuildSessionIndex(resolveSessionStorePaths(layout.configDir)),
      changed: () => catalogChanged("sessions"),
    });
  sessions.registerHandlers(scopedMessages);
  return { ...sessions, recoverList };
}
