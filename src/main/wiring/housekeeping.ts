import { createHousekeeping } from "../housekeeping";
import type { Base } from "./base";
import type { ChatArea } from "./chat";
import type { FilesArea } from "./files";
import type { SessionsArea } from "./sessions";

interface AreasBelow {
  chat: ChatArea;
  sessions: SessionsArea;
  files: FilesArea;
}

export function wireHousekeeping(base: Base, { chat, sessions, files }: AreasBelow) {
  return createHousekeeping({
    settings: () => base.settings.get(),
    isOwnedByCore: base.core.ownsBusinessData,
    archiveConversations(days) {
      const count = chat.conversations.autoArchiveConversations(days);
      if (count > 0) base.catalogChanged("conversations");
      return count;
    },
    archiveSessions: sessions.autoArchiveAgentSessions,
    dropStaleAttachedPaths: async () =>
      (await sessions.cleanupStaleAttachedPaths()) + (await files.cleanupStaleAttachedPaths()),
  });
}
