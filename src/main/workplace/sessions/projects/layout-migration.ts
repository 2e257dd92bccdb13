/** Sessions of a project that still lie with the application move into it: earlier versions kept them there. */
import { existsSync } from "node:fs";
import { copyFile, mkdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { blobHashesIn, copyBlobs } from "@riziro/storage/blobs";
import { flushAll } from "@riziro/storage/files";
import type { ConfigLayout } from "@riziro/storage/root";
import type { AgentWorkspace } from "@riziro/shared/messages";
import type { StoredAgentSession } from "../interface";
import { takesSessions, type LogFiles } from "../log-files";
import type { Moves } from "../moves";
import type { Records } from "../records";
import { projectDocument } from "./held-sessions";
import { markProjectSessionLayout, PROJECT_LAYOUT, readProjectManifest, whyReadOnly } from "./manifest";

const LAYOUT_RECORD = "layout.json";
const COMPONENTS = ["messages", "graph", "harness"];

interface MigrationParts {
  layout: ConfigLayout;
  logFiles: LogFiles;
  records: Pick<Records, "list">;
  moves: Pick<Moves, "changeLayout">;
}

/**
 * Gives back settleLayout, which handles one project at a time: it moves each session still marked
 * as managed, copies the long texts that the project's logs name, and only then records the new
 * layout.
 */
export function createLayoutMigration({ layout, logFiles, records, moves }: MigrationParts) {
  // Shared by all projects settled through this one instance: the first move starts the backup,
  // and later or simultaneous ones await the same promise.
  let backup: Promise<void> | undefined;

  async function backUpLists(): Promise<void> {
    try {
      // Colons and dots are replaced since not every file system takes them in names:
      // 2024-05-01T10:20:30.123Z becomes 2024-05-01T10-20-30-123Z.
      const folder = join(layout.migrationBackupDir, new Date().toISOString().replace(/[:.]/g, "-"));
      await mkdir(folder, { recursive: true, mode: 0o700 });
      for (const path of [layout.agentSessionsIndexPath, layout.automationsPath]) {
        if (existsSync(path)) await copyFile(path, join(folder, basename(path)));
      }
      await flushAll(folder);
    } catch (error) {
      // The error ends here, so the shared promise still resolves and the moves go on without a
      // backup.
      console.warn("[Agent 会话] 迁移前备份全局索引失败（继续迁移）:", error);
    }
  }

  async function migrate(session: StoredAgentSession): Promise<void> {
    // Both lists start with the log and must keep the order of COMPONENTS, because the check below
    // pairs source, target and name by position.
    const [sources, targets] = [session, { ...session, storageLayout: "project" as const }].map((place) => [
      logFiles.logOf(place),
      ...logFiles.filesBesideLog(place),
    ]) as [string[], string[]];
    // A component conflicts only when it exists on both sides. The filter goes through them all,
    // so each conflict is logged before the session is given up.
    const conflicts = COMPONENTS.filter((component, at) => {
      if (!existsSync(sources[at]!) || !existsSync(targets[at]!)) return false;
      console.warn(
        `[Agent 会话] 项目会话布局冲突，已保留两边文件 (${session.id}, ${component}): ${sources[at]} ↔ ${targets[at]}`,
      );
      return true;
    });
    if (conflicts.length > 0) throw new Error(`布局冲突（${conflicts.join("/")}）`);
    // Awaited after the conflict check, so a session that cannot move causes no backup, and before
    // the layout changes.
    await (backup ??= backUpLists());
    await moves.changeLayout(session.id, "project");
  }

  /** Answers the sessions that stay where they are for now, each with the reason. The next start tries again. */
  return async function settleLayout({ id, rootPath }: AgentWorkspace): Promise<string[]> {
    const root = rootPath!;
    if (whyReadOnly(readProjectManifest(root)) || !takesSessions(root)) return [];
    // A function and not a list, so that the copying of long texts below reads the records again
    // after the moves.
    const own = () => records.list(true).filter(({ workspaceId }) => workspaceId === id);
    const sessionIds: string[] = [];
    const skipped: string[] = [];
    for (const session of own().filter(({ storageLayout = "managed" }) => storageLayout === "managed")) {
      try {
        await migrate(session);
        sessionIds.push(session.id);
      } catch (error) {
        console.warn(`[Agent 会话] 迁移项目会话布局失败 (${session.id}):`, error);
        skipped.push(`${session.title}: ${(error as Error).message}`);
      }
    }
    if (sessionIds.length > 0) {
      console.info(`[Agent 会话] 项目会话布局迁移完成: ${sessionIds.length} 个会话`);
    }

    const record = projectDocument(root, [LAYOUT_RECORD]);
    // One skipped session holds back the record and the mark, so a later run goes through the
    // project again.
    if (skipped.length > 0 || record.read().value.version === PROJECT_LAYOUT) return skipped;
    // A log that came here by other ways may still have its long texts with the application.
    for (const session of own()) {
      await copyBlobs(await blobHashesIn(logFiles.logOf(session)), layout.blobsDir, logFiles.blobsOf(session));
    }
    // Written after all copies: if one throws, neither record nor mark is made, and the next run
    // repeats the copying.
    record.write({ version: PROJECT_LAYOUT, migratedAt: Date.now(), sessionIds });
    markProjectSessionLayout(root);
    return skipped;
  };
}
