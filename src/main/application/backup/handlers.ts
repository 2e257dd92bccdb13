/*
 * Answers a window's messages about backups: checks what they carry and hands it to `backup`, the
 * host's dialogs or the waiting drafts. A package passes through several messages in turn: a
 * dialog gives the picked path to `backup.choose`, one message asks whether it is sealed, another
 * opens it for a preview, and a last one imports it or forgets its folder. Exporting, inspecting,
 * opening and importing first make sure that the session index is not away; cancelling and the
 * dialogs do without that.
 */
import { basename } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { isSealed } from "@riziro/storage/archives";
import { isAway } from "@riziro/storage/files";
import { readThrough, type EveryField } from "@riziro/shared";
import type { BackupExportOptions, BackupImportOptions, BackupMode } from "@riziro/shared/messages";
import * as z from "zod";
import type { Backup } from ".";
import { forgetDrafts, waitingDrafts } from "./import/drafts";
import type { BackupPorts } from "./ports";

/**
 * The dialogs' filters, the suggested name and isPackageName all read this table, so a changed
 * extension changes for all of them at once.
 */
const EXTENSIONS = { personal: "riziro-backup", share: "riziro-share" } as const;
const list = z.array(z.string());
const texts = z.record(z.string(), z.string());
const exportSchema = z.object({
  mode: z.enum(["personal", "share"]),
  components: z.array(z.enum(["sessions", "skills", "mcp", "channels", "chattools"])),
  sessionIds: list.optional(),
  outputPath: z.string(),
  passphrase: z.string().optional(),
  leavesOutProjectFiles: z.boolean().optional(),
  drafts: z.object({ chat: texts, agent: texts }).optional(),
  taskId: z.string().optional(),
  workspaceSelections: z
    .array(
      z.object({
        workspaceId: z.string(),
        skillSlugs: list.optional(),
        mcpServerNames: list.optional(),
        leavesOutSessions: z.boolean().optional(),
      } satisfies EveryField<NonNullable<BackupExportOptions["workspaceSelections"]>[number]>),
    )
    .optional(),
} satisfies EveryField<BackupExportOptions>);
/**
 * In pathMappings a string says where an attached path lies here, null drops it, and a path
 * without an entry is left to the import to place or drop. The default {} leaves them all to it.
 * The manifest is not among the fields, as the page does not give it.
 */
const importSchema = z.object({
  tempDir: z.string(),
  pathMappings: z.record(z.string(), z.string().nullable()).default({}),
  conflictResolution: z.string().optional(),
  workspaceMappings: z
    .array(
      z.object({
        sourceSlug: z.string(),
        action: z.enum(["skip", "merge", "create"]),
        targetWorkspaceId: z.string().optional(),
        newWorkspaceName: z.string().optional(),
      }),
    )
    .optional(),
  targetWorkspaceId: z.string().optional(),
  createNewWorkspace: z.boolean().optional(),
  newWorkspaceName: z.string().optional(),
} satisfies EveryField<BackupImportOptions, "manifest">);

/** A page says what is wanted. The paths are those that the person has chosen in a dialog of the host's, or opened. */
export function registerBackupHandlers(messages: PageMessages, ports: BackupPorts, backup: Backup): void {
  const { dialogs, layout } = ports;

  function assertOwn(): void {
    if (isAway(layout.agentSessionsIndexPath))
      throw new Error("请先在“设置 → 远程连接 → Core”里停止这台电脑的内核，再备份或导入");
  }
  const checked = <Value>(schema: z.ZodType<Value>, value: unknown): Value =>
    readThrough(schema, value, "请求的参数无效");

  messages.handle("migration:getShareExportPreview", () => {
    assertOwn();
    return backup.previewShare();
  });
  messages.handle("migration:exportV2", async ({ window }, given) => {
    assertOwn();
    const options = checked(exportSchema, given) as BackupExportOptions;
    // An empty id counts as none: "" becomes undefined, and the progress goes out without a taskId
    // field.
    const taskId = options.taskId || undefined;
    return backup.export(options, (progress) => {
      // The export goes on without the window.
      if (!window.isClosed) window.send("migration:progress", { ...progress, ...(taskId && { taskId }) });
    });
  });
  messages.handle("migration:show-replaced", () => ports.openFolder(ports.layout.replacedDir));
  messages.handle("migration:cancelExport", (_, taskId) => backup.cancelExport(taskId));

  messages.handle("migration:inspectImportFile", async (_, path) => {
    assertOwn();
    return { encrypted: await isSealed(backup.chosenPath(path)) };
  });
  messages.handle("migration:parseImportFile", async ({ window }, path, passphrase) => {
    assertOwn();
    const preview = await backup.open(path, typeof passphrase === "string" ? passphrase : undefined);
    // Unpacked it holds every key in clear, and no other page knows of it.
    const leave = () => {
      // Whichever event comes first takes both listeners away, so a crash followed by a close
      // forgets the folder once.
      releases.forEach((release) => release());
      void backup.forget(preview.tempDir).catch(() => {});
    };
    const releases = [window.on("closed", leave), window.on("crashed", leave)];
    // The window may have closed while the package was being opened; that event is past, and the
    // listeners would wait in vain. This must stay below releases, which leave reads.
    if (window.isClosed) leave();
    return preview;
  });
  messages.handle("migration:confirmImport", (_, options) => {
    assertOwn();
    return backup.import(checked(importSchema, options) as Omit<BackupImportOptions, "manifest">);
  });
  messages.handle("migration:cancelImport", (_, folder) => backup.forget(folder));
  messages.handle("migration:take-import-file", () => backup.takeOpened());

  messages.handle("migration:get-drafts", () => waitingDrafts(ports.layout.importedDraftsPath));
  messages.handle("migration:forget-drafts", () => forgetDrafts(ports.layout.importedDraftsPath));

  messages.handle("migration:openFileDialog", async ({ window }) => {
    // Of the list that comes back the first path counts. From an empty one path is undefined, and
    // the page gets null.
    const [path] = await dialogs.openFiles({
      window,
      title: "选择迁移文件",
      filters: [
        { name: "Riziro 迁移文件", extensions: Object.values(EXTENSIONS) },
        { name: "所有文件", extensions: ["*"] },
      ],
    });
    return path === undefined ? null : backup.choose(path);
  });
  messages.handle("migration:saveFileDialog", async ({ window }, mode: BackupMode) => {
    const isPersonal = mode === "personal";
    // Whatever is not "personal" is saved as a share, in the extension as in the filter's name.
    const extension = EXTENSIONS[isPersonal ? "personal" : "share"];
    const path = await dialogs.saveFile({
      window,
      title: "保存迁移文件",
      suggestedPath: `riziro-migration-${new Date().toISOString().slice(0, 10)}.${extension}`,
      filters: [{ name: isPersonal ? "Riziro 个人备份" : "Riziro 分享包", extensions: [extension] }],
    });
    return path === undefined ? null : backup.choose(path);
  });
}

/**
 * Looks at the name alone, in any case, and wants the dot: "A.RIZIRO-SHARE" is one, a file called
 * just "riziro-share" is not.
 */
export const isPackageName = (path: string): boolean =>
  Object.values(EXTENSIONS).some((extension) => basename(path).toLowerCase().endsWith(`.${extension}`));
