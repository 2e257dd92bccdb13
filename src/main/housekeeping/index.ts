/**
 * What is tidied while nobody looks, and what a person sees and frees on the disk. Nothing of it happens to data that a
 * Core owns.
 */
import type { PageMessages } from "@riziro/desktop";
import { createSingleFlight } from "@riziro/session-store/work";
import type { StorageOverview } from "@riziro/shared/messages";
import { archiveIdle, type AutoArchivePorts } from "./auto-archive";
import { createCleanup, megabytes, type CleanupPorts } from "./cleanup";
import { readCleanupOptions } from "./cleanup-options";
import { createStorage, type StoragePorts } from "./storage";

/**
 * The union of what auto-archiving, the storage view and the cleanup need, so one object can be
 * handed on to each of them unchanged.
 */
export interface HousekeepingPorts extends AutoArchivePorts, StoragePorts, CleanupPorts {
  isOwnedByCore(): boolean;
  dropStaleAttachedPaths(): Promise<unknown>;
}

const DAY_MS = 86_400_000;

export function createHousekeeping(ports: HousekeepingPorts) {
  const { isOwnedByCore } = ports;
  const storage = createStorage(ports);
  const cleanup = createCleanup(ports, storage);
  const looks = createSingleFlight<StorageOverview>();
  let timer: NodeJS.Timeout | undefined;

  // tidy() awaits nothing, so a rejection has to be caught here or it would go unhandled.
  function dropStalePaths(): void {
    ports.dropStaleAttachedPaths().catch((error) => console.error("[启动清理] 清理失效附加路径失败:", error));
  }

  async function cleanAtStart(): Promise<void> {
    try {
      // Only an explicit false turns this off; a setting that is missing still cleans.
      if (ports.settings().autoCleanupTempOnStart === false) return;
      const { freedBytes } = await cleanup.cleanTemporary();
      if (freedBytes > 0) console.info(`[存储清理] 启动时清理了 ${megabytes(freedBytes)} MB 临时文件`);
    } catch (error) {
      console.error("[存储清理] 启动时清理失败:", error);
    }
  }

  // Ownership is asked anew at each call, so a daily tick does nothing once a Core owns the data.
  // Results are dropped, so an asynchronous task must handle its own failures.
  function tidy(...tasks: (() => unknown)[]): void {
    if (!isOwnedByCore()) for (const task of tasks) task();
  }

  // Handlers throw where tidy() skips, because a page is waiting and needs the reason.
  function assertOwn(): void {
    if (isOwnedByCore()) throw new Error("数据由 Core 管理，请在 Core 上查看和清理");
  }

  return {
    start(): void {
      const archive = () => archiveIdle(ports);
      tidy(archive, dropStalePaths, cleanAtStart);
      // The start has archived once already; only archiving repeats, every 24 hours. Without
      // unref() the timer would keep the process alive.
      timer = setInterval(() => tidy(archive), DAY_MS).unref();
    },
    stop: () => clearInterval(timer),

    registerHandlers(messages: PageMessages): void {
      messages.handle("storage:get-stats", () => {
        assertOwn();
        return looks.run("", storage.overview);
      });
      messages.handle("storage:cleanup", (_, options) => {
        assertOwn();
        return cleanup.run(readCleanupOptions(options));
      });
      messages.handle("storage:cleanup-temp", () => {
        assertOwn();
        return cleanup.cleanTemporary();
      });
    },
  };
}
