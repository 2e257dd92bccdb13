/** Tidying that nobody asks for. It is no use of a session: neither its time nor its revision changes. */
import type { SessionIndexStore } from "@riziro/storage/sessions";
import type { Announcements } from "./announcements";
import type { StoredAgentSession } from "./interface";
import { idleSessions } from "./record-rules";

interface MaintenanceParts {
  index: SessionIndexStore;
  announce: Announcements;
  isBusy(id: string): boolean;
  /** The sessions whose deletion or move is not done. */
  unfinished(): string[];
  /** The sessions that have a conversation. An older list may have come back, and lack them until the next start. */
  logged(): string[];
}

export function createMaintenance({ index, announce, isBusy, unfinished, logged }: MaintenanceParts) {
  /** In one write, however many they are. */
  function replace(changed: readonly StoredAgentSession[]): void {
    if (changed.length === 0) return;
    const byId = new Map(changed.map((session) => [session.id, session]));
    const list = index.read();
    index.write({ ...list, sessions: list.sessions.map((session) => byId.get(session.id) ?? session) });
    announce.manyChanged();
  }

  return {
    replace,

    /**
     * Whoever may still have files, and the runtime sessions that they go on with: also in projects that were removed,
     * and while a deletion or a move is not done. Throws when the list cannot be read.
     */
    idsWithFiles(): ReadonlySet<string> {
      const named = index
        .list(true)
        .flatMap((session) => [
          session.id,
          session.parentSessionId,
          session.sdkSessionId,
          session.forkSourceSdkSessionId,
        ]);
      return new Set([...named, ...logged(), ...unfinished()].filter((id) => typeof id === "string"));
    },

    autoArchiveAgentSessions(days: number, keep = 0): number {
      const now = Date.now();
      const idle = idleSessions(index.list(), { days, keep, now }).filter(({ id }) => !isBusy(id));
      replace(idle.map((session) => ({ ...session, archived: true, archivedAt: now })));
      if (idle.length > 0) {
        console.info(`[Agent 会话] 自动归档 ${idle.length} 个会话（阈值: ${days} 天，每工作区保留: ${keep}）`);
      }
      return idle.length;
    },
  };
}
