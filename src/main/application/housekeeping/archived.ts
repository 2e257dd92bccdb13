/** What archived sessions keep. How long one is in the archive counts, not when it was used last. */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { measure, type Room } from "@riziro/storage/files";
import type { ArchivedRoom, StorageCategoryStats, StorageCleanupResult } from "@riziro/shared/messages";

export interface ArchivedPorts {
  /** Throws while the list cannot be read. */
  archivedSessions(): readonly { id: string; archivedAt: number }[];
  isArchived(id: string): boolean;
  historyPathsOf(id: string): readonly string[];
  removeHistory(id: string, archivedUntil: number): Promise<boolean>;
  forgetRuntimes(ids: readonly string[]): void;
  /** Somebody has it before them. */
  isShown(sessionId: string): boolean;
}

const DAY_MS = 86_400_000;

export type Archived = ReturnType<typeof createArchived>;

export function createArchived(ports: ArchivedPorts, checkpointsDir: string) {
  // Names in the checkpoint folder that are also ids of archived sessions. A folder that cannot be
  // read counts as empty, but an unreadable session list still rejects, so it is not mistaken for
  // an empty archive.
  async function withCheckpoints(): Promise<string[]> {
    const archived = new Set(ports.archivedSessions().map(({ id }) => id));
    return (await readdir(checkpointsDir).catch((): string[] => [])).filter((name) => archived.has(name));
  }

  return {
    /** What each conversation takes; those that have lost theirs are left out. */
    async histories(): Promise<ArchivedRoom[]> {
      const found: ArchivedRoom[] = [];
      for (const { id, archivedAt } of ports.archivedSessions()) {
        const { bytes } = await measure(...ports.historyPathsOf(id));
        if (bytes > 0) found.push({ archivedAt, bytes });
      }
      return found;
    },

    // `archivedCount` adds up what `measure` counted in the folders, while `archivedSessions` is
    // the number of folders.
    async checkpointStats(): Promise<Partial<StorageCategoryStats>> {
      const rooms: Room[] = [];
      for (const id of await withCheckpoints()) rooms.push(await measure(join(checkpointsDir, id)));
      return {
        archivedBytes: rooms.reduce((sum, { bytes }) => sum + bytes, 0),
        archivedCount: rooms.reduce((sum, { count }) => sum + count, 0),
        archivedSessions: rooms.length,
      };
    },

    withCheckpoints,

    async removeHistories(days: number): Promise<StorageCleanupResult> {
      const result: StorageCleanupResult = { freedBytes: 0, deletedCount: 0, errors: [] };
      // With 30 days, a session archived 31 days ago qualifies and one archived 29 days ago stays.
      // With 0 the limit is the present moment.
      const until = Date.now() - days * DAY_MS;
      const emptied: string[] = [];
      for (const { id, archivedAt } of ports.archivedSessions()) {
        if (archivedAt > until || ports.isShown(id)) continue;
        const paths = ports.historyPathsOf(id);
        const { bytes } = await measure(...paths);
        // A history without bytes is skipped, so a repeated run does not count it again. The same
        // limit goes along to `removeHistory`, and false from it leaves the session out of the
        // result.
        if (bytes === 0 || !(await ports.removeHistory(id, until))) continue;
        emptied.push(id);
        // Measured again, because only the difference has been freed if some of the files remain.
        result.freedBytes += bytes - (await measure(...paths)).bytes;
        result.deletedCount++;
      }
      // Told once, after the loop, and only about the sessions whose removal was confirmed.
      if (emptied.length > 0) ports.forgetRuntimes(emptied);
      return result;
    },
  };
}
