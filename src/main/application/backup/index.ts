/**
 * The person's work as one file: for another computer of theirs, or a part of it for a colleague. What there is to take
 * along stands in the root's list of places (`storage/src/root/places`), in the rows of each session's data
 * (`packedAs`), and in `carried`, where features stand that own a list. Projects bring their folders, and pages their
 * drafts. An export reads while everything goes on. A package is foreign input: it is unpacked aside, shown, and then
 * is merged with what is here through its owners.
 */
import { rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import type { StartMessage } from "@riziro/desktop/instance";
import type { PageMessages } from "@riziro/desktop";
import { createKeyedQueue } from "@riziro/storage/work";
import { isRecord } from "@riziro/shared";
import type {
  BackupExportOptions,
  BackupExportResult,
  BackupImportOptions,
  BackupImportPreview,
  BackupImportResult,
  BackupProgress,
  ShareExportPreview,
} from "@riziro/shared/messages";
import { exportPackage } from "./export";
import { removeCutOffExports, withNote } from "./export/cut-off";
import { isPackageName, registerBackupHandlers } from "./handlers";
import { importPackage, settleImports } from "./import";
import { removeUndecidedImports } from "./import/journal";
import { namesTaken } from "./import/plan";
import { readJson } from "./import/read-json";
import { openPackage, type OpenPackage } from "./import/unpack";
import type { BackupPorts } from "./ports";
import { namesInFolder } from "./workspace-parts";

export type { CarriedDocument, MergeContext } from "./interface";

export type Backup = ReturnType<typeof createBackup>;

export function createBackup(ports: BackupPorts) {
  const { sessions, conversations } = ports;
  const exports = new Map<string, AbortController>();
  const exporting = new Set<Promise<unknown>>();
  const opened = new Map<string, OpenPackage>();
  const end = new AbortController();
  /** One import after the other. */
  const imports = createKeyedQueue();
  let importsUnderWay = 0;
  /** No page names a path of its own. */
  const chosen = new Set<string>();
  let openedBySystem: string | undefined;

  const { importsDir } = ports.layout;
  let tidied: Promise<void> | undefined;
  const removeLeftOvers = () =>
    (tidied ??= removeCutOffExports(importsDir).then(() => removeUndecidedImports(importsDir)));
  /** Nobody could tell what an earlier run has left from something new: so that waits for this. */
  const whenTidy = () => removeLeftOvers().catch(() => {});

  function choose(path: string): string {
    chosen.add(path);
    return path;
  }
  function chosenPath(path: unknown): string {
    if (typeof path !== "string" || !chosen.has(path)) throw new Error("请重新选择文件");
    return path;
  }

  async function forget(folder: unknown): Promise<void> {
    const known = typeof folder === "string" ? opened.get(folder) : undefined;
    // A package that is being imported has left the list.
    if (!known) return;
    opened.delete(known.folder);
    await rm(known.folder, { recursive: true, force: true });
  }

  const backup = {
    choose,
    chosenPath,
    forget,

    async export(options: BackupExportOptions, tell: (progress: BackupProgress) => void): Promise<BackupExportResult> {
      chosenPath(options.outputPath);
      const task = new AbortController();
      const { taskId = crypto.randomUUID() } = options;
      exports.set(taskId, task);
      const signal = AbortSignal.any([task.signal, end.signal]);
      const pack = () => exportPackage(ports, { options, tell, signal });
      const work = whenTidy().then(() => withNote(importsDir, options.outputPath, pack));
      exporting.add(work);
      try {
        return await work;
      } finally {
        exporting.delete(work);
        if (exports.get(taskId) === task) exports.delete(taskId);
      }
    },
    cancelExport(taskId: unknown): boolean {
      const task = typeof taskId === "string" ? exports.get(taskId) : undefined;
      task?.abort();
      return task !== undefined;
    },

    async open(path: unknown, passphrase?: string): Promise<BackupImportPreview> {
      const file = chosenPath(path);
      await whenTidy();
      const found = await openPackage(ports, file, passphrase, end.signal);
      opened.set(found.folder, found);
      return found.preview;
    },
    async import(options: Omit<BackupImportOptions, "manifest">): Promise<BackupImportResult> {
      const known = opened.get(options.tempDir);
      if (!known) throw new Error("这个包已经关闭，请重新选择文件");
      const { folder, manifest } = known;
      const nameTakenFor = namesTaken(ports, { manifest, options: { ...options, manifest } });
      if (nameTakenFor.length > 0) return { success: false, nameTakenFor };
      opened.delete(folder);
      importsUnderWay++;
      return imports
        .run("", () => importPackage(ports, folder, manifest, { ...options, manifest }, end.signal))
        .finally(() => importsUnderWay--);
    },
    /** In words for the person. */
    workUnderWay: () => [
      ...(exports.size > 0 ? ["正在进行的导出"] : []),
      ...(importsUnderWay > 0 ? ["正在进行的导入"] : []),
    ],

    /** The first package among the arguments of a start. */
    hearStart({ args, cwd }: StartMessage): void {
      const given = args.find(isPackageName);
      if (!given) return;
      openedBySystem = choose(given.startsWith("file://") ? fileURLToPath(given) : resolve(cwd, given));
      void ports.showMainWindow().then((window) => window?.send("migration:open-import-file"));
    },
    takeOpened(): string | null {
      const path = openedBySystem ?? null;
      openedBySystem = undefined;
      return path;
    },

    async previewShare(): Promise<ShareExportPreview> {
      const workspaces = sessions.listWorkspaces().map(async (workspace) => {
        const { configDir } = sessions.storageOf(workspace);
        const document = await readJson(join(configDir, "mcp.json"));
        const servers = isRecord(document) && isRecord(document["servers"]) ? document["servers"] : {};
        const own = ["skills", "skills-inactive"].flatMap((name) => namesInFolder(join(configDir, name)));
        return {
          workspace,
          // The other Skills come with every Riziro, or are the person's for all workspaces.
          skills: (await ports.skillsOf(workspace)).filter(({ slug }) => own.includes(slug)),
          mcpServers: Object.entries(servers)
            .filter((entry): entry is [string, Record<string, unknown>] => isRecord(entry[1]))
            .map(([name, { enabled, type }]) => ({
              name,
              enabled: enabled !== false,
              type: typeof type === "string" ? type : "stdio",
            })),
        };
      });
      return {
        workspaces: await Promise.all(workspaces),
        agentSessionCount: sessions.listSessions(true).length,
        chatConversationCount: conversations.listConversations(true).length,
      };
    },

    removeLeftOvers,
    /** An import that the last run could not finish goes on. */
    settle: () => imports.run("", () => settleImports(ports, end.signal)),
    /** Exports end without a trace, and an import stands still in a state from which the next start goes on. */
    async close(): Promise<void> {
      end.abort();
      await Promise.allSettled([...exporting, imports.settled()]);
    },
    registerHandlers: (messages: PageMessages): void => registerBackupHandlers(messages, ports, backup),
  };
  return backup;
}
