/**
 * To make room an archived session can lose its conversation and what its runtime remembers. It stays in the archive, and
 * so do the files that were made in it.
 */
import type { SessionIndexStore } from "@riziro/storage/sessions";
import type { KeyedQueue } from "@riziro/storage/work";
import type { SessionFiles, StoredAgentSession } from "./interface";
import type { WithSessionLock } from "../session-locks";
import { withoutRuntime } from "./record-rules";
import type { SessionDataRows } from "./session-data";

interface ArchivedHistoryParts {
  index: SessionIndexStore;
  sessionData: SessionDataRows;
  /** Deletions and moves take turns in it. */
  shifts: KeyedQueue;
  withSessionLock: WithSessionLock;
  isBusy(id: string): boolean;
  /** False while its project is away. */
  isAtHand(id: string): boolean;
  /** Records that change without anybody having used the session. */
  replace(changed: readonly StoredAgentSession[]): void;
}

const LOCK = { running: "会话正在运行", meanwhile: "正在清理这个归档会话，请稍候再试" };
const isHistory = ({ onMove }: SessionFiles) => onMove === "history" || onMove === "runtime";

export function createArchivedHistories(parts: ArchivedHistoryParts) {
  const { index, sessionData } = parts;

  return {
    /** Nobody knows of some since when they are in the archive: their time begins now. */
    archivedSessions(): { id: string; archivedAt: number }[] {
      const archived = index.list(true).filter((session) => session.archived);
      const now = Date.now();
      const undated = archived.filter(({ archivedAt }) => archivedAt === undefined);
      try {
        if (!index.isReadOnly()) parts.replace(undated.map((session) => ({ ...session, archivedAt: now })));
      } catch (error) {
        console.warn("[Agent 会话] 归档时间暂时无法补记:", error);
      }
      return archived.map(({ id, archivedAt = now }) => ({ id, archivedAt }));
    },

    isArchived: (id: string): boolean => Boolean(index.get(id)?.archived) && !parts.isBusy(id),

    /** What can be known of without a search. */
    historyPathsOf(id: string): string[] {
      const session = index.get(id);
      return session && parts.isAtHand(id) ? sessionData.pathsOf(session, isHistory) : [];
    },

    /** False when it came back from the archive, or is in use after all. */
    async removeHistory(id: string, archivedUntil: number): Promise<boolean> {
      const removeNow = async () => {
        const session = index.get(id);
        const isWanted = session?.archived && session.archivedAt !== undefined && session.archivedAt <= archivedUntil;
        if (!isWanted || parts.isBusy(id) || !parts.isAtHand(id)) return false;
        // The texts of a project are only ever looked for there.
        if (session.storageLayout === "project") await sessionData.removeOwnTexts([session]);
        await sessionData.remove(session, isHistory);
        return true;
      };
      return parts.withSessionLock(id, LOCK, () => parts.shifts.run("", removeNow)).catch(() => false);
    },

    /**
     * The runtimes of these sessions would look for what is gone. Written once for all, and last: until then the disk
     * may be full.
     */
    forgetRuntimes(ids: readonly string[]): void {
      const known = ids.map((id) => index.get(id)).filter((session) => session !== undefined);
      const emptiedAt = Date.now();
      parts.replace(known.map((session) => ({ ...withoutRuntime(session), emptiedAt })));
    },
  };
}
