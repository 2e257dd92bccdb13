import type { AppSettings } from "@riziro/shared/settings";

export interface AutoArchivePorts {
  settings(): AppSettings;
  /** Both answer how many they have archived. */
  archiveConversations(days: number): number;
  archiveSessions(days: number, keepPerWorkspace: number): number;
}

const DEFAULT_ARCHIVE_AFTER_DAYS = 7;
const DEFAULT_ARCHIVE_KEEP_PER_WORKSPACE = 3;

/** What nobody has used for long goes to the archive, where it can be found again. */
export function archiveIdle(ports: AutoArchivePorts): void {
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
