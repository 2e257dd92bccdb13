/**
 * What Riziro uses on the disk, and what of it can go. Looking and cleaning find the leftovers by the same rules, so
 * what a person was shown is what goes, unless it has come into use since. Nothing here writes: a full disk is when it
 * is needed most.
 */
import { readdirSync } from "node:fs";
import { readdir, rmdir } from "node:fs/promises";
import { join } from "node:path";
import { findUnusedBlobs } from "@riziro/storage/blobs";
import { errorCode, measure, roomOf, statsOf, type Room } from "@riziro/storage/files";
import type { ConfigLayout } from "@riziro/storage/root";
import { UNUSED_HISTORY_DAYS } from "@riziro/shared/limits";
import type { AgentWorkspace, ArchivedRoom, StorageCategoryStats, StorageOverview } from "@riziro/shared/messages";
import type { Archived } from "./archived";
import { categories, pathsByCategory, type CategoryKey } from "./categories";
import { findLeftovers, type Leftover, type TracedCategory } from "./session-traces";

export interface StoragePorts {
  layout: ConfigLayout;
  /** Sessions and the runtime sessions that they go on with. This and the next two throw while their list cannot be read. */
  existingIds(): ReadonlySet<string>;
  workspaces(): readonly AgentWorkspace[];
  assertConversationsReadable(): void;
  /** The old versions of files in projects in which no agent has worked for so many days. */
  unusedHistories(days: number): Promise<Room>;
}

export type LeftoverCategory = TracedCategory | "session-blobs";
const leftoverCategories: Readonly<Record<LeftoverCategory, true>> = {
  "agent-sessions": true,
  "sdk-config": true,
  "agent-checkpoints": true,
  workspaces: true,
  "session-blobs": true,
};
export const canHaveLeftovers = (key: string): key is LeftoverCategory => Object.hasOwn(leftoverCategories, key);

const PROJECT_FOLDER = ".riziro";
export type Storage = ReturnType<typeof createStorage>;

export function createStorage(ports: StoragePorts, archived: Archived) {
  const { layout } = ports;
  /** What has changed since may belong to work that is under way, such as a session that is just being copied. */
  const startedAt = Date.now();

  /**
   * What an import brings lies here before its sessions are in the list; after a crash also since before this start. An
   * export under way has a note here.
   */
  function assertNoPackageUnderWay(): void {
    if (hasEntries(layout.importsDir)) throw new Error("正在导入或导出备份，完成后才能清理。");
  }

  /** Throws while nobody knows what is still needed. */
  function assertListsComplete(): void {
    assertNoPackageUnderWay();
    ports.existingIds();
    ports.workspaces();
    ports.assertConversationsReadable();
  }

  const projectFolders = (name: string) =>
    ports.workspaces().flatMap(({ rootPath }) => (rootPath ? [join(rootPath, PROJECT_FOLDER, name)] : []));

  async function leftoversIn(category: LeftoverCategory): Promise<Leftover[]> {
    assertListsComplete();
    if (category !== "session-blobs") {
      const slugs = ports.workspaces().flatMap(({ slug, rootPath }) => (rootPath ? [] : [slug]));
      return findLeftovers(category, { layout, slugs, existing: ports.existingIds(), before: startedAt });
    }
    const { agentSessionsDir, conversationsDir, agentRewindDir, replacedDir, migrationBackupDir } = layout;
    // What can be brought back needs its texts too.
    const central = [agentSessionsDir, conversationsDir, agentRewindDir, replacedDir, migrationBackupDir];
    const unused = await findUnusedBlobs(layout.blobsDir, projectFolders("sessions"), central, startedAt);
    return unused.map((blob) => ({ ...blob, ids: [], count: 1 }));
  }

  async function statsFor(key: CategoryKey, paths: readonly string[], leftovers: readonly Leftover[]) {
    const orphans = roomOf(leftovers);
    const stats: StorageCategoryStats = {
      key,
      label: categories[key].label,
      ...(await measure(...paths)),
      hasOrphans: orphans.count > 0,
      orphanBytes: orphans.bytes,
      orphanCount: orphans.count,
    };
    return stats;
  }

  return {
    async overview(): Promise<StorageOverview> {
      const paths = await pathsByCategory(layout);
      let blocked: string | undefined;
      let histories: ArchivedRoom[] = [];
      const found: StorageCategoryStats[] = [];
      for (const [key, own] of paths) {
        let leftovers: Leftover[] = [];
        let more: Partial<StorageCategoryStats> = {};
        try {
          if (key === "agent-sessions") own.push(...projectFolders("sessions"));
          if (key === "session-blobs") own.push(...projectFolders("blobs"));
          if (key === "agent-checkpoints") more = await archived.checkpointStats();
          if (key === "shadow-git") {
            const { bytes, count } = await ports.unusedHistories(UNUSED_HISTORY_DAYS);
            more = { unusedBytes: bytes, unusedCount: count };
          }
          if (canHaveLeftovers(key)) leftovers = await leftoversIn(key);
        } catch (error) {
          blocked ??= (error as Error).message;
        }
        found.push({ ...(await statsFor(key, own, leftovers)), ...more });
      }
      if (!blocked) histories = await archived.histories();
      const totalBytes = found.reduce((sum, { bytes }) => sum + bytes, 0);
      return { categories: found, totalBytes, archived: histories, ...(blocked && { blocked }) };
    },

    leftoversIn,
    assertNoPackageUnderWay,
    async removeEmptyFolders(parent: string): Promise<void> {
      for (const name of await readdir(parent).catch((): string[] => [])) {
        const stats = await statsOf(join(parent, name));
        // Refused for one that holds anything.
        if (stats?.isDirectory() && stats.ctimeMs < startedAt) await rmdir(join(parent, name)).catch(() => {});
      }
    },
    /** Asked again right before it goes: whoever looked has had other things to do meanwhile. */
    async isStillLeftOver({ path, ids }: Leftover): Promise<boolean> {
      const stats = await statsOf(path);
      if (!stats || stats.ctimeMs >= startedAt) return false;
      assertNoPackageUnderWay();
      if (ids.length === 0) return true;
      const existing = ports.existingIds();
      return !ids.some((id) => existing.has(id));
    },
  };
}

function hasEntries(folder: string): boolean {
  try {
    return readdirSync(folder).length > 0;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return false;
    throw error;
  }
}
