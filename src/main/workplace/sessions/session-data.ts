/**
 * All that a session has on the disk, and what becomes of it when the session is deleted or changes its place. A feature
 * that keeps something for each session adds a row from its wiring, with `addSessionData`, and says there too what a fork
 * does to it, and where it comes from: a rewind goes by that.
 */
import { existsSync } from "node:fs";
import { readdir, rmdir } from "node:fs/promises";
import { join, resolve } from "node:path";
import { removePatiently } from "@riziro/desktop/files";
import { removeUnusedBlobs } from "@riziro/storage/blobs";
import { errorCode, resolveInside } from "@riziro/storage/files";
import { resolveSessionStorePaths, type ConfigLayout } from "@riziro/storage/root";
import { contextUsagePathOf } from "@riziro/storage/sessions";
import { assertSafePathSegment } from "@riziro/shared/paths";
import type { LastValue, SessionDataRow, SessionFiles, SessionFork, SessionPlace, SessionRewind } from "./interface";
import type { Folders } from "./folders";
import { projectPath, projectSessionPath, type LogFiles } from "./log-files";
import type { Workspaces } from "./workspaces";

export type SessionDataRows = ReturnType<typeof createSessionData>;

interface SessionDataParts {
  layout: ConfigLayout;
  folders: Folders;
  logFiles: LogFiles;
  workspaces: Pick<Workspaces, "get">;
  removeLog(sessionId: string): Promise<void>;
}

export function createSessionData({ layout, folders, logFiles, workspaces, removeLog }: SessionDataParts) {
  const { sdkConfigDir } = layout;
  const { rewindDir } = resolveSessionStorePaths(layout.configDir);

  /** In the order in which they are removed. */
  const rows: SessionFiles[] = [
    {
      kind: "消息文件",
      onMove: "history",
      at: logFiles.logOf,
      packedAs: (id) => `sessions/agent/${id}.jsonl`,
      remove: ({ id }) => removeLog(id),
    },
    { kind: "上下文用量", onMove: "runtime", at: (place) => contextUsagePathOf(logFiles.logOf(place)) },
    {
      kind: "任务图文件",
      onMove: "history",
      at: (place) => logFiles.filesBesideLog(place)[0],
      packedAs: (id) => `sessions/graphs/${id}.jsonl`,
    },
    {
      kind: "Du Vuzuzod 账本文件",
      onMove: "history",
      at: (place) => logFiles.filesBesideLog(place)[1],
      packedAs: (id) => `sessions/ledgers/${id}.jsonl`,
    },
    { kind: " Pi session 文件", onMove: "runtime", at: logFiles.runtimeFolderOf },
    { kind: " session 工作目录", onMove: "work", at: storageDirOf, packedAs: (id) => `sessions/workspace-data/${id}` },
    { kind: " session 工作目录", onMove: "work", at: centralStorageDirOf },
    // Earlier versions had it there, and a link leads on.
    { kind: "旧的 session 工作目录", onMove: "runtime", at: (place) => entryIn(runtimeDirOf(place), ".", place.id) },
    {
      kind: "用户附件备份",
      onMove: "stays",
      at: ({ id }) => entryIn(layout.attachmentBackupsDir, ".", id),
      packedAs: (id) => `sessions/attachment-backups/${id}`,
    },
    { kind: "回退记录", onMove: "runtime", at: ({ id }) => entryIn(rewindDir, ".", id) },
    { kind: " Shell 快照", onMove: "runtime", at: ({ id }) => entryIn(layout.shellSnapshotsDir, ".", id) },
    {
      kind: " file-history",
      onMove: "runtime",
      at: ({ sdkSessionId: id }) => (id ? entryIn(sdkConfigDir, "file-history", id) : undefined),
    },
    {
      kind: " SDK 任务列表",
      onMove: "runtime",
      at: ({ sdkSessionId: id }) => (id ? entryIn(sdkConfigDir, "tasks", id) : undefined),
    },
    {
      kind: " SDK session 文件",
      onMove: "runtime",
      remove: ({ sdkSessionId: id }) => (id ? removeTranscripts(sdkConfigDir, id) : undefined),
    },
  ];

  const features: SessionDataRow[] = [];
  /** What a feature cannot do costs its own data, and not the conversation. */
  async function tellEach(deed: string, tell: (row: SessionDataRow) => unknown): Promise<void> {
    await Promise.all(
      features.map(async (row) => {
        try {
          await tell(row);
        } catch (error) {
          console.warn(`[Agent 会话] ${row.kind}${deed}:`, error);
        }
      }),
    );
  }

  function storageDirOf(place: SessionPlace): string | undefined {
    const { mode, rootPath } = folders.storageOf(folders.workspaceOf(place));
    return mode === "project" ? projectSessionPath(rootPath, place.id) : centralStorageDirOf(place);
  }

  /** A project's session has this one when the project could not be written. */
  function centralStorageDirOf(place: SessionPlace): string | undefined {
    return entryIn(runtimeDirOf(place), "sessions", place.id);
  }

  function runtimeDirOf(place: SessionPlace): string {
    return folders.storageOf(folders.workspaceOf(place)).runtimeDir;
  }

  /** A change of layout that met a conflict has left files in both, and a deletion that was cut off knows neither. */
  function inBothLayouts(place: SessionPlace): SessionPlace[] {
    const isInProject = place.workspaceId && workspaces.get(place.workspaceId)?.rootPath;
    const layouts = isInProject ? (["managed", "project"] as const) : (["managed"] as const);
    return layouts.map((storageLayout) => ({ ...place, storageLayout }));
  }

  /** Of sessions that keep them in the same folder, the long texts that only their histories name. */
  async function removeOwnTexts(together: readonly SessionPlace[]): Promise<void> {
    const [place] = together;
    if (!place) return;
    const project = logFiles.projectOf(place);
    const logs = project ? [projectPath(project, "sessions")] : [layout.agentSessionsDir, layout.conversationsDir];
    const ids = together.map(({ id }) => id);
    // What a rewind has cut off comes back when it is undone.
    await removeUnusedBlobs(logFiles.blobsOf(place), ids, logs, [rewindDir]);
  }

  /** All of them, with one look at the histories of all others: that costs more than the rest. */
  async function removeWhole(places: readonly SessionPlace[]): Promise<void> {
    const layouts = places.flatMap(inBothLayouts);
    const folders = Map.groupBy(layouts, (one) => (one.storageLayout === "project" ? one.workspaceId : undefined));
    for (const together of folders.values()) {
      // Long texts are found through the logs, so they go before them.
      await removeOwnTexts(together).catch((error: unknown) => console.warn("[Agent 会话] 清理长文本失败:", error));
    }
    for (const place of places) await remove(place);
  }

  /** What cannot be removed is logged and left: the session is gone from there all the same. */
  async function remove(place: SessionPlace, wanted: (row: SessionFiles) => boolean = () => true): Promise<void> {
    const places = inBothLayouts(place);
    for (const { kind, at, remove } of rows.filter(wanted)) {
      const steps = [() => remove?.(place), ...places.map((one) => () => removePath(at?.(one)))];
      for (const step of steps) {
        try {
          await step();
        } catch (error) {
          if (errorCode(error) !== "ENOENT") console.warn(`[Agent 会话] 清理${kind}失败 (${place.id}):`, error);
        }
      }
    }
  }

  function pathsOf(place: SessionPlace, wanted: (row: SessionFiles) => boolean): string[] {
    const paths = rows.filter(wanted).flatMap(({ at }) => inBothLayouts(place).map((one) => at?.(one)));
    return [...new Set(paths.filter((path) => path !== undefined))];
  }

  return {
    remove,
    removeWhole,
    pathsOf,
    removeOwnTexts,
    storageDirOf,
    rows: (onMove: SessionFiles["onMove"]) => rows.filter((row) => row.onMove === onMove),
    /** What a package takes along, and where it lies. */
    packed: (place: SessionPlace) =>
      rows.flatMap(({ packedAs, at, admit }) => {
        const path = packedAs && at?.(place);
        return path ? [{ name: packedAs(place.id), path, admit }] : [];
      }),
    add(row: SessionDataRow): void {
      rows.push(row);
      features.push(row);
    },
    fork: (fork: SessionFork) =>
      tellEach(`没有复制到分叉会话 (${fork.newSessionId})`, ({ onFork }) => onFork !== "nothing" && onFork(fork)),
    followRewind: (rewind: SessionRewind) =>
      tellEach(
        `未能跟随回退 (${rewind.sessionId})`,
        ({ comesFrom }) => typeof comesFrom === "object" && "turns" in comesFrom && comesFrom.follow?.(rewind),
      ),
    lastValues: (): ReadonlyMap<string, LastValue> =>
      new Map(
        features.flatMap(({ kind, comesFrom }) =>
          typeof comesFrom === "object" && "putBack" in comesFrom ? [[kind, comesFrom]] : [],
        ),
      ),
  };
}

/** Of a link only the link goes. */
export async function removePath(path: string | undefined): Promise<void> {
  if (path) await removePatiently(path);
}

/** One plain name in a folder that really lies under the root. */
function entryIn(root: string, folder: string, name: string): string {
  assertSafePathSegment(name, "名称");
  return join(existsSync(root) ? resolveInside(root, folder) : resolve(root, folder), name);
}

/** The Claude runtime files them under a name that it makes of the working folder; subagents' lie beside them. */
async function removeTranscripts(sdkConfigDir: string, sdkSessionId: string): Promise<void> {
  const names = [assertSafePathSegment(sdkSessionId, "sdkSessionId"), `${sdkSessionId}.jsonl`];
  const projects = join(sdkConfigDir, "projects");
  for (const entry of await readdir(projects, { withFileTypes: true })) {
    const folder = join(projects, entry.name);
    const found = entry.isDirectory() ? await readdir(folder).catch((): string[] => []) : [];
    const own = found.filter((name) => names.includes(name));
    for (const name of own) await removePath(entryIn(sdkConfigDir, folder, name));
    if (own.length > 0 && own.length === found.length) await rmdir(folder);
  }
}
