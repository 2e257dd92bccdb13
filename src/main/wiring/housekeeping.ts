import { createHousekeeping } from "../housekeeping";
import type { Areas } from "./areas";

export function wireHousekeeping(areas: Areas): void {
  const { layout, desktop, settings, core, catalogChanged, startup, quit, environment, chat, sessions, files, forks } =
    areas;
  const housekeeping = createHousekeeping({
    layout,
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
    existingIds: sessions.idsWithFiles,
    workspaces: sessions.listWorkspaces,
    assertConversationsReadable: () => void chat.conversations.listConversations(),
    isDownloadingInstaller: environment.installers.isDownloading,
    removeCheckpoints: forks.removeCheckpoints,
  });
  housekeeping.registerHandlers(desktop.messages);
  startup.push({ label: "startHousekeeping", kind: "after-start", run: housekeeping.start });
  quit.services.push({ label: "housekeeping", run: housekeeping.stop });
}
