/**
 * The records that a project holds of its sessions: `sessions/<id>/session.json` for each, and `sessions/index.json`
 * for all. Whoever can write into the project may have written them, so they come out of here unchecked but for their id.
 */
import { lstatSync, readdirSync } from "node:fs";
import { assertPlainFile, createJsonDocument } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { isSafePathSegment } from "@riziro/shared/paths";
import { isFolder, PROJECT_LOG, PROJECT_MIRROR, projectPath, projectSessionPath } from "../log-files";

export type HeldSession = Record<string, unknown> & { id: string; title: string };

export const PROJECT_INDEX = "index.json";
const LARGEST_BYTES = 32 * 2 ** 20;
/** Whoever opens a project waits until its conversations are known. */
const LARGEST_LOG = 2 ** 31;

/** An id names files, folders and keys beside others of ours, in several places: it must not pass for one of those. */
export const isSessionId = (id: unknown): id is string =>
  isSafePathSegment(id) && /^[\w-]{1,128}$/.test(id) && !(id in {}) && !/-(graph|pi-harness)$/i.test(id);

/** A document under a project's `sessions`. Throws when it, or a spare, is anything but a plain file. */
export function projectDocument(root: string, names: string[], { isReadOnly = false } = {}) {
  const path = projectPath(root, "sessions", ...names);
  for (const ending of ["", ".tmp", ".bak"]) assertPlainFile(path + ending, LARGEST_BYTES);
  return createJsonDocument<Record<string, unknown>>({
    path,
    isReadOnly,
    initial: () => ({}),
    parse(stored) {
      if (!isRecord(stored)) throw new Error("不是 JSON 对象");
      return stored;
    },
  });
}

/** Clocks differ by less. A later time would stay the newest for good, and no page could show one beyond all dates. */
const MOST_AHEAD_MS = 2 * 86_400_000;

export const timeOf = (value: unknown): number =>
  typeof value === "number" && value >= 0 && value <= Date.now() + MOST_AHEAD_MS ? value : 0;

/** Some changes keep a session's time; all of them raise its revision. */
export const isNewer = (one: Partial<HeldSession>, other: Partial<HeldSession>): boolean =>
  (timeOf(one.updatedAt) - timeOf(other.updatedAt) || timeOf(one.revision) - timeOf(other.revision)) > 0;

/** The newest record of each session that has a folder in the project. */
export async function readHeldSessions(root: string, pause: () => Promise<void>): Promise<HeldSession[]> {
  let folder: string;
  try {
    folder = projectPath(root, "sessions");
  } catch (error) {
    if (isFolder(root)) console.warn(`[Agent 会话] 项目会话根目录指向项目外，已跳过扫描: ${root}`, error);
    return [];
  }
  if (!isFolder(folder)) return [];
  const listed = new Map(readIndex(root)?.map((session) => [session.id, session]));
  const held: HeldSession[] = [];
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (!entry.isDirectory() || entry.name === ".git") continue;
    try {
      if (!isSessionId(entry.name)) throw new Error("目录名非法");
      const [fromIndex, mirror] = [listed.get(entry.name), readMirror(root, entry.name)];
      const log = lstatSync(projectSessionPath(root, entry.name, PROJECT_LOG), { throwIfNoEntry: false });
      if (log && !log.isFile()) throw new Error("消息记录不是普通文件");
      if (log && log.size > LARGEST_LOG) throw new Error("消息记录过大");
      const time = Math.round(log?.mtimeMs ?? 0);
      const rebuilt = log && { id: entry.name, title: "恢复的会话", createdAt: time, updatedAt: time, isRebuilt: true };
      const session = (fromIndex && mirror && isNewer(fromIndex, mirror) ? fromIndex : mirror) ?? fromIndex ?? rebuilt;
      if (session) held.push(session);
    } catch (error) {
      console.warn(`[Agent 会话] 跳过不可用的项目会话目录 (${JSON.stringify(entry.name)}):`, (error as Error).message);
    }
    await pause();
  }
  return held;
}

function faultOf(entry: unknown): string | undefined {
  if (!isRecord(entry)) return "条目不是对象";
  if (!isSessionId(entry.id)) return "会话 ID 非法（含路径片段/分隔符/非法字符）";
  return typeof entry.title === "string" && entry.title.trim() ? undefined : "缺少标题";
}

/**
 * The sessions that have left the project on another machine: their folders are gone, and its list no longer names
 * them. When the list is gone too, somebody has cleared up, or the files are still on their way.
 */
export function leftSessions<Session extends { id: string }>(root: string, own: readonly Session[]): Session[] {
  const folder = projectPath(root, "sessions");
  const there = new Set(isFolder(folder) ? readdirSync(folder) : []);
  const missing = own.filter(({ id }) => !there.has(id));
  const listed = missing.length > 0 ? readIndex(root) : undefined;
  return listed ? missing.filter(({ id }) => !listed.some((session) => session.id === id)) : [];
}

/** Undefined when there is none. */
function readIndex(root: string): HeldSession[] | undefined {
  try {
    const { state, value } = projectDocument(root, [PROJECT_INDEX], { isReadOnly: true }).read();
    if (state === "missing" || state === "damaged") return undefined;
    const { sessions } = value;
    const entries: unknown[] = Array.isArray(sessions) ? sessions : [];
    const faults = entries.flatMap((entry) => faultOf(entry) ?? []);
    if (faults.length > 0) {
      console.warn(`[Agent 会话] 项目索引中有 ${faults.length} 条被拒绝 (${root}): ${[...new Set(faults)].join("；")}`);
    }
    return entries.filter((entry): entry is HeldSession => !faultOf(entry));
  } catch (error) {
    console.warn(`[Agent 会话] 项目索引路径不安全，跳过读取: ${root}`, error);
    return undefined;
  }
}

function readMirror(root: string, id: string): HeldSession | undefined {
  const where = `${root}: ${id}`;
  try {
    const { state, value } = projectDocument(root, [id, PROJECT_MIRROR], { isReadOnly: true }).read();
    if (state === "missing") return undefined;
    if (faultOf(value)) console.warn(`[Agent 会话] 已拒绝非法的会话元数据: ${where}`);
    else if (value.id !== id) {
      console.warn(`[Agent 会话] 会话元数据 ID 与目录名不一致，已拒绝: ${where} (${String(value.id)} ≠ ${id})`);
    } else return value as HeldSession;
  } catch (error) {
    console.warn(`[Agent 会话] 项目会话元数据路径不安全，跳过读取: ${where}`, error);
  }
  return undefined;
}
