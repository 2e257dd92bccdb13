/** What is tidied while nobody looks. Nothing of it happens to data that a Core owns. */
import type { AppSettings } from "@riziro/shared/settings";

export interface HousekeepingPorts {
  settings(): Pick<AppSettings, "archiveAfterDays" | "archiveKeepRecentPerWorkspace">;
  isOwnedByCore(): boolean;
  /** Both answer how many they have archived. */
  archiveConversations(days: number): number;
  archiveSessions(days: number, keepPerWorkspace: number): number;
  dropStaleAttachedPaths(): Promise<unknown>;
}

const DEFAULT_ARCHIVE_AFTER_DAYS = 7;
const DEFAULT_ARCHIVE_KEEP_PER_WORKSPACE = 3;
const DAY_MS = 86_400_000;

export function createHousekeeping(ports: HousekeepingPorts) {
  let timer: NodeJS.Timeout | undefined;

  function archive(): void {
    const {
      archiveAfterDays: days = DEFAULT_ARCHIVE_AFTER_DAYS,
      archiveKeepRecentPerWorkspace: keep = DEFAULT_ARCHIVE_KEEP_PER_WORKSPACE,
    } = ports.settings();
    if (!(days > 0)) return;
    try {
      const [conversations, sessions] = [ports.archiveConversations(days), ports.archiveSessions(days, keep)];
      if (conversations + sessions > 0)
        console.info(`[自动归档] 已归档 ${conversations} 个对话, ${sessions} 个 Agent 会话`);
    } catch (error) {
      console.error("[自动归档] 自动归档失败:", error);
    }
  }

  function dropStalePaths(): void {
    ports.dropStaleAttachedPaths().catch((error) => console.error("[启动清理] 清理失效附加路径失败:", error));
  }

  function tidy(...tasks: (() => void)[]): void {
    if (!ports.isOwnedByCore()) for (const task of tasks) task();
  }

  return {
    start(): void {
      tidy(archive, dropStalePaths);
      timer = setInterval(() => tidy(archive), DAY_MS).unref();
    },
    stop: () => clearInterval(timer),
  };
}
