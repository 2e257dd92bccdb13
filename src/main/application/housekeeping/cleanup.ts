/** What a person can free. It goes on after whatever cannot be removed, and tells how much has really gone. */
import { readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { removePatiently } from "@riziro/desktop/files";
import { errorCode, hasChangedCopy, measure, type Room } from "@riziro/storage/files";
import type { ConfigLayout } from "@riziro/storage/root";
import { sideBySide } from "@riziro/storage/work";
import { megabytes, readThrough } from "@riziro/shared";
import type { StorageCleanupOptions, StorageCleanupResult } from "@riziro/shared/messages";
import * as z from "zod";
import type { Archived } from "./archived";
import { previewDir } from "./categories";
import { canHaveLeftovers, type LeftoverCategory, type Storage } from "./storage";

export interface CleanupPorts {
  layout: ConfigLayout;
  /** Files in the folder of installers are still being written. */
  isDownloadingInstaller(): boolean;
  /** And at rest. */
  isArchived(sessionId: string): boolean;
  removeUnusedHistories(days: number): Promise<Room>;
}

/**
 * Typed as a full record, so a new leftover category does not compile until it has a message here.
 */
const FAILURES: Record<LeftoverCategory, string> = {
  "agent-sessions": "清理孤儿会话记录失败: ",
  "sdk-config": "清理孤儿 SDK projects 失败: ",
  "agent-checkpoints": "清理文件检查点失败: ",
  workspaces: "清理孤儿工作区目录失败: ",
  "session-blobs": "清理孤儿长文本失败: ",
};

const REMOVALS_AT_ONCE = 8;

export function createCleanup({ layout, ...ports }: CleanupPorts, storage: Storage, archived: Archived) {
  /** Counted when it held anything. */
  async function remove(result: StorageCleanupResult, path: string, known?: number): Promise<void> {
    // The caller may pass a size that it has already measured, which saves a second walk through
    // the folder.
    const bytes = known ?? (await measure(path)).bytes;
    const isCheckpoint = dirname(path) === layout.agentCheckpointsDir;
    try {
      await removePatiently(path);
    } catch (error) {
      console.warn(`[存储清理] 无法删除 ${path}:`, error);
      // Only checkpoint failures are reported to the person from here; the others go to the log.
      // In both cases the caller continues with its next path.
      if (isCheckpoint) result.errors.push(`删除检查点失败: ${basename(path)}`);
      return;
    }
    // Reached only after the removal succeeded, so a failed one adds nothing to the total.
    result.freedBytes += bytes;
    if (bytes > 0) result.deletedCount++;
  }

  // Removes what lies in the folder and keeps the folder itself. Failures end up in
  // `result.errors` and are not thrown, so a caller can go on with its next folder.
  async function empty(
    result: StorageCleanupResult,
    folder: string,
    failure: string,
    assertFree: () => void,
    usedBefore = Infinity,
  ): Promise<void> {
    try {
      // Asked inside the try and before the first removal: a refusal becomes an entry in `errors`,
      // and nothing has been touched.
      assertFree();
      for (const name of await readdir(folder)) {
        const path = join(folder, name);
        // Without a time the limit is Infinity and no entry is skipped. With one, an entry changed
        // at or after that moment stays.
        if ((await stat(path)).mtimeMs >= usedBefore) continue;
        // A document that was opened from a chat may have been saved there.
        if (!(await hasChangedCopy(path))) await remove(result, path);
      }
    } catch (error) {
      // A folder that does not exist has nothing to free, which is no failure.
      if (errorCode(error) !== "ENOENT") result.errors.push(failure + (error as Error).message);
    }
  }

  /** What imports have put aside. */
  async function cleanReplaced(): Promise<StorageCleanupResult> {
    const result: StorageCleanupResult = { freedBytes: 0, deletedCount: 0, errors: [] };
    await empty(result, layout.replacedDir, "清理导入前的版本失败: ", storage.assertNoPackageUnderWay);
    return result;
  }

  /** With a time, only what nobody has used since. */
  async function cleanTemporary(usedBefore?: number): Promise<StorageCleanupResult> {
    const result: StorageCleanupResult = { freedBytes: 0, deletedCount: 0, errors: [] };
    const folders = [
      { folder: previewDir(layout), failure: "清理预览文件失败: " },
      { folder: layout.installersDir, failure: "清理安装文件失败: " },
    ];
    for (const { folder, failure } of folders) {
      // The check concerns the installers alone: during a download they stay and the previews are
      // still cleaned.
      const assertFree = () => {
        if (folder === layout.installersDir && ports.isDownloadingInstaller()) throw new Error("正在下载安装包");
      };
      await empty(result, folder, failure, assertFree, usedBefore);
    }
    if (result.freedBytes > 0) {
      console.info(`[存储清理] 临时文件: 释放 ${megabytes(result.freedBytes)} MB, 删除 ${result.deletedCount} 个文件`);
    }
    return result;
  }

  async function cleanLeftovers(category: LeftoverCategory): Promise<StorageCleanupResult> {
    const result: StorageCleanupResult = { freedBytes: 0, deletedCount: 0, errors: [] };
    try {
      await sideBySide(await storage.leftoversIn(category), REMOVALS_AT_ONCE, async (leftover) => {
        // Asked again right before each removal, because earlier ones take time and a session may
        // have come to need the path since the list was made.
        if (await storage.isStillLeftOver(leftover)) await remove(result, leftover.path, leftover.bytes);
      });
      // Comes after the removals, since they are what can leave project folders empty.
      if (category === "sdk-config") await storage.removeEmptyFolders(join(layout.sdkConfigDir, "projects"));
    } catch (error) {
      result.errors.push(FAILURES[category] + (error as Error).message);
    }
    return result;
  }

  async function cleanArchivedCheckpoints(): Promise<StorageCleanupResult> {
    const result: StorageCleanupResult = { freedBytes: 0, deletedCount: 0, errors: [] };
    for (const id of await archived.withCheckpoints()) {
      // The list was made before the loop. A session that has left the archive meanwhile keeps its
      // checkpoints.
      if (ports.isArchived(id)) await remove(result, join(layout.agentCheckpointsDir, id));
    }
    if (result.freedBytes > 0) {
      const freed = megabytes(result.freedBytes);
      console.info(`[存储清理] 文件检查点: 释放 ${freed} MB, 删除 ${result.deletedCount} 个会话快照`);
    }
    return result;
  }

  async function cleanArchivedHistories(days: number): Promise<StorageCleanupResult[]> {
    const result = await archived.removeHistories(days);
    // Without a removed history this run has released no long texts, so the search for them is
    // spared.
    if (result.deletedCount === 0) return [];
    const freed = megabytes(result.freedBytes);
    console.info(`[存储清理] 归档数据: 释放 ${freed} MB, 删除 ${result.deletedCount} 项`);
    // The long texts of these histories are needed no more, unless another log names them too.
    return [result, await cleanLeftovers("session-blobs")];
  }

  // The order decides. The first two categories ignore the other options, and `orphansOnly` comes
  // before every branch that touches archived sessions. For "agent-sessions" with `orphansOnly`
  // false, 30 days lead to `cleanArchivedHistories(30)`, while 0 days give an empty list. Unknown
  // categories give an empty list too.
  async function clean(category: string, options: StorageCleanupOptions): Promise<StorageCleanupResult[]> {
    if (category === "temp-files") return [await cleanTemporary()];
    if (category === "replaced") return [await cleanReplaced()];
    if (options.orphansOnly) return canHaveLeftovers(category) ? [await cleanLeftovers(category)] : [];
    // Checkpoints go by archive state alone; `archivedBeforeDays` plays no part here.
    if (category === "agent-checkpoints" && options.includeArchivedSessions) return [await cleanArchivedCheckpoints()];
    if (category === "shadow-git" && options.archivedBeforeDays > 0) {
      const { bytes, count } = await ports.removeUnusedHistories(options.archivedBeforeDays);
      return [{ freedBytes: bytes, deletedCount: count, errors: [] }];
    }
    // Both names lead to the same removal. When a run asks for both, the second pass skips the
    // histories that now measure 0 bytes.
    const hasHistory = category === "agent-sessions" || category === "sdk-config";
    return hasHistory && options.archivedBeforeDays > 0 ? cleanArchivedHistories(options.archivedBeforeDays) : [];
  }

  return {
    cleanTemporary,
    async run(options: StorageCleanupOptions): Promise<StorageCleanupResult> {
      const total: StorageCleanupResult = { freedBytes: 0, deletedCount: 0, errors: [] };
      // One category after another, so what one pass removed is no longer there for the next to
      // count.
      for (const category of options.categories) {
        for (const { freedBytes, deletedCount, errors } of await clean(category, options)) {
          total.freedBytes += freedBytes;
          total.deletedCount += deletedCount;
          total.errors.push(...errors);
        }
      }
      if (total.freedBytes > 0) {
        console.info(`[存储清理] 总计释放 ${megabytes(total.freedBytes)} MB, 删除 ${total.deletedCount} 项`);
      }
      return total;
    },
  };
}

/**
 * The defaults are the cautious choice: with only `categories` given, no archived session loses
 * anything.
 */
const cleanupOptions = z.object({
  categories: z.array(z.string()).max(100),
  orphansOnly: z.boolean().default(false),
  includeArchivedSessions: z.boolean().default(false),
  archivedBeforeDays: z.number().default(0),
});

export const readCleanupOptions = (value: unknown): Required<StorageCleanupOptions> =>
  readThrough(cleanupOptions, value, "清理选项无效");
