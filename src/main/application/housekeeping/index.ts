/**
 * What is tidied while nobody looks, and what a person sees and frees on the disk. Nothing of it happens to data with which
 * somebody else works.
 */
import type { PageMessages } from "@riziro/desktop";
import { megabytes } from "@riziro/shared";
import { isAway, type Room } from "@riziro/storage/files";
import { createSingleFlight } from "@riziro/storage/work";
import type { SessionCompactionStats, StorageOverview } from "@riziro/shared/messages";
import { createArchived, type ArchivedPorts } from "./archived";
import { archiveIdle, type AutoArchivePorts } from "./auto-archive";
import { clockIsSteady } from "./clock";
import { createCleanup, readCleanupOptions, type CleanupPorts } from "./cleanup";
import { createStorage, type StoragePorts } from "./storage";

interface HousekeepingPorts extends AutoArchivePorts, StoragePorts, ArchivedPorts, CleanupPorts {
  keepHistoriesWithin(): Promise<Room>;
  /** Moves long texts out of the logs of earlier versions. */
  compaction: {
    previewCompaction(): Promise<SessionCompactionStats>;
    compactLogs(): Promise<SessionCompactionStats>;
    removeOldCompactionBackups(): Promise<void>;
  };
}

const DAY_MS = 86_400_000;
/** By then the network has mended a clock that was wrong. */
const SECOND_LOOK_MS = 15 * 60_000;

export function createHousekeeping(ports: HousekeepingPorts) {
  // A function and not a value, because the answer can change while Riziro runs.
  const isHere = () => !isAway(ports.layout.agentSessionsIndexPath);
  const archived = createArchived(ports, ports.layout.agentCheckpointsDir);
  const storage = createStorage(ports, archived);
  const cleanup = createCleanup(ports, storage, archived);
  const looks = createSingleFlight<StorageOverview>();
  const compactions = createSingleFlight<SessionCompactionStats>();
  let timer: NodeJS.Timeout | undefined;
  let secondLook: NodeJS.Timeout | undefined;
  // False until `archive` has run. `start` therefore has to come before `cleanAtStart`, or the
  // steps that depend on age are skipped.
  let isSteady = false;
  // Temporary files changed from this moment on belong to the present run, and the cleaning at
  // start leaves them alone.
  const startedAt = Date.now();

  /** As the settings ask. It can take long, and a Core may take the data over meanwhile. */
  async function cleanAtStart(): Promise<void> {
    // An absent setting means yes for temporary files and no for archived data, as 0 days turns
    // that step off.
    const { autoCleanupTempOnStart, autoCleanupArchivedDays: archivedBeforeDays = 0 } = ports.settings();
    try {
      // `isHere` is asked anew before each step, since every await gives time for a takeover. Only
      // the steps that judge by long age also need a steady clock.
      if (isHere() && isSteady) await ports.compaction.removeOldCompactionBackups();
      await limitHistories();
      if (isHere() && autoCleanupTempOnStart !== false) {
        const { freedBytes } = await cleanup.cleanTemporary(startedAt);
        if (freedBytes > 0) console.info(`[存储清理] 启动时清理了 ${megabytes(freedBytes)} MB 临时文件`);
      }
      if (isHere() && isSteady && archivedBeforeDays > 0) {
        const categories = ["agent-sessions", "sdk-config"];
        const { freedBytes } = await cleanup.run({ categories, orphansOnly: false, archivedBeforeDays });
        if (freedBytes > 0) console.info(`[存储清理] 启动时清理了 ${megabytes(freedBytes)} MB 归档数据`);
      }
    } catch (error) {
      console.error("[存储清理] 启动时清理失败:", error);
    }
  }

  async function limitHistories(): Promise<void> {
    if (!isHere()) return;
    const { bytes, count } = await ports.keepHistoriesWithin();
    if (count > 0) console.info(`[存储清理] 文件改动历史: 释放 ${megabytes(bytes)} MB, ${count} 个久未使用的项目`);
  }

  // `clockIsSteady` also writes down the present time, so each call moves the point with which the
  // next is compared.
  function archive(): void {
    isSteady = clockIsSteady(ports.layout);
    if (isSteady) archiveIdle(ports);
  }

  function lookAgain(): void {
    // After a pause of ten days the look at start fails but stores its time. This one sees a gap
    // of 15 minutes and passes.
    archive();
    // Repeats the whole cleaning, because the one at start had to leave out the steps that need a
    // steady clock.
    if (isSteady) void cleanAtStart();
  }

  function assertOwn(): void {
    if (!isHere()) throw new Error("请先在“设置 → 远程连接 → Core”里停止这台电脑的内核，再来清理");
  }

  return {
    start(): void {
      archive();
      // Riziro may never run for a whole day, so after a long pause the clock is looked at again sooner.
      if (!isSteady) secondLook = setTimeout(lookAgain, SECOND_LOOK_MS).unref();
      const tidy = () => {
        archive();
        // Nobody awaits the interval's callback, so a failure is caught here and does not become
        // an unhandled rejection.
        limitHistories().catch((error: unknown) => console.error("[存储清理] 清理文件改动历史失败:", error));
      };
      timer = setInterval(tidy, DAY_MS).unref();
    },
    cleanAtStart,
    // Clears the timers only; a cleaning that is already under way runs to its end.
    stop(): void {
      clearInterval(timer);
      clearTimeout(secondLook);
    },

    registerHandlers(messages: PageMessages): void {
      messages.handle("storage:get-stats", () => {
        // Each handler asks at the time of the call, not at registration, and a refusal comes
        // before any work begins.
        assertOwn();
        return looks.run("", storage.overview);
      });
      messages.handle("storage:cleanup", (_, options) => {
        assertOwn();
        return cleanup.run(readCleanupOptions(options));
      });
      messages.handle("storage:cleanup-temp", () => {
        assertOwn();
        // Called without a time, so unlike the cleaning at start it also takes files from the
        // present run.
        return cleanup.cleanTemporary();
      });
      messages.handle("storage:session-compaction-preview", () => {
        assertOwn();
        // Preview and apply run under different keys, so a request to apply is not answered with
        // the result of a preview.
        return compactions.run("preview", ports.compaction.previewCompaction);
      });
      messages.handle("storage:session-compaction-apply", () => {
        assertOwn();
        return compactions.run("apply", ports.compaction.compactLogs);
      });
    },
  };
}
