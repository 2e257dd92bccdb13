import { createHousekeeping } from "../housekeeping";
import type { Base } from "./base";
import type { ChatArea } from "./chat";
import type { SessionsArea } from "./sessions";

export function wireHousekeeping(base: Base, { chat, sessions }: { chat: ChatArea; sessions: SessionsArea }) {
  return createHousekeeping({
    settings: () => base.settings.get(),
    isOwnedByCore: base.core.ownsBusinessData,
    archiveConversations(days) {
      const count = chat.conversations.autoArchiveConversations(days);
      if (count > 0) base.catalogChanged("conversations");
      return count;
    },
    archiveSessions: sessions.autoArchiveAgentSessions,
    dropStaleAttachedPaths: sessions.cleanupStaleAttachedPaths,
  });
}
