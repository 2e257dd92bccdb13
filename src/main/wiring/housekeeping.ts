import { createHousekeeping } from "../housekeeping";
import type { Areas } from "./areas";

export function wireHousekeeping(areas: Areas): void {
  const { settings, core, catalogChanged, startup, quit, chat, sessions, files } = areas;
  const housekeeping = createHousekeeping({
    settings: settings.get,
    isOwnedByCore: core.ownsBusinessData,
    archiveConversations(days) {
      const count = chat.conversations.autoArchiveConversations(days);
      if (count > 0) catalogChanged("conversations");
      return count;
    },
    archiveSessions: sessions.autoArchiveAgentSessions,
    dropStaleAttachedPaths: async () =>
      (await sessions.cleanupStaleAttachedPaths()) + (await files.cleanupStaleAttachedPaths()),
  });
  startup.push({ label: "startHousekeeping", kind: "after-start", run: housekeeping.start });
  quit.services.push({ label: "housekeeping", run: housekeeping.stop });
}
