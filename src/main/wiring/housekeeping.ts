/*
 * Connects housekeeping, which archives and cleans up, to the conversations, sessions and captures
 * it works on. It starts once data is there, cleans storage ten seconds later, and is stopped when
 * the app quits.
 */
import { createHousekeeping } from "../application/housekeeping";
import type { createCaptures } from "../way-back/captures";
import type { Areas } from "./areas";

export function wireHousekeeping(areas: Areas, captures: ReturnType<typeof createCaptures>): void {
  const { layout, desktop, settings, catalogChanged, startup, quit, shell, environment, chat, sessions } = areas;
  const housekeeping = createHousekeeping({
    layout,
    settings: settings.get,
    // Pages hear of a change only if something was archived. Sessions need no such wrapper, since
    // their own function sends the notice.
    archiveConversations(days) {
      const count = chat.conversations.autoArchiveConversations(days);
      if (count > 0) catalogChanged("conversations");
      return count;
    },
    archiveSessions: sessions.autoArchiveAgentSessions,
    ...sessions.archivedHistories,
    ...captures,
    compaction: sessions.compaction,
    // A session open in several windows counts as shown until the last of them leaves it.
    isShown: (sessionId) => shell.appWindows.showing({ type: "agent", sessionId }).length > 0,
    existingIds: sessions.idsWithFiles,
    workspaces: sessions.listWorkspaces,
    // The list is dropped; the call matters only because it throws when conversations cannot be
    // read.
    assertConversationsReadable: () => void chat.conversations.listConversations(),
    isDownloadingInstaller: environment.installers.isDownloading,
  });
  housekeeping.registerHandlers(desktop.messages);
  startup.push({
    label: "startHousekeeping",
    kind: "with-data",
    afterMs: 0,
    run: housekeeping.start,
    forget: housekeeping.stop,
  });
  // Deletions and moves that were cut off come first, and whoever has just started has better things to wait for.
  startup.push({ label: "cleanStorage", kind: "with-data", afterMs: 10_000, run: housekeeping.cleanAtStart });
  quit.services.push({ label: "housekeeping", run: housekeeping.stop });
}
