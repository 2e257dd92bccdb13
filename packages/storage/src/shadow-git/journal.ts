/** Every capture as it begins and as it ends, so that one which a crash cut short can be told. */
import { readFileSync, rmSync } from "node:fs";
import { isRecord } from "@riziro/shared";
import { atomicWriteFileSync, errorCode } from "../files";
import { CAPTURE_REASONS, type CapturedRoot, type CaptureReason } from "./records";

type CaptureEnd =
  | { status: "completed"; completedAt: number; commitId: string; treeSha: string; roots: CapturedRoot[] }
  | { status: "failed"; completedAt: number; error: string };

/**
 * `roots` exists in both states: it is empty while the capture is pending, and a completed end
 * puts the captured roots in its place.
 */
type ShadowCaptureEntry = {
  schemaVersion: 1;
  workspaceId: string;
  captureId: string;
  reason: CaptureReason;
  startedAt: number;
  roots: CapturedRoot[];
} & ({ status: "pending" } | CaptureEnd);

const MAX_ENTRIES = 200;
/**
 * Age is checked once, when the journal is opened: an entry begun 25 hours before becomes failed
 * with `completedAt` set to now, while one of exactly 24 hours stays pending.
 */
const STALE_AFTER_MS = 24 * 60 * 60 * 1000;
const STALE = "stale-pending: 采集超时未完成，已放弃恢复线索";

export function openCaptureJournal(path: string, workspaceId: string, now = Date.now()) {
  // The sweep reaches the disk with the next capture.
  let entries = readEntries(path, workspaceId).map((entry): ShadowCaptureEntry =>
    entry.status === "pending" && now - entry.startedAt > STALE_AFTER_MS
      ? { ...entry, status: "failed", completedAt: now, error: STALE }
      : entry,
  );

  // The list in memory is replaced only after the file has been written, so a failed write throws
  // and leaves `list` showing what was there before.
  function write(next: ShadowCaptureEntry[]): void {
    try {
      atomicWriteFileSync(path, `${JSON.stringify({ schemaVersion: 1, entries: next })}\n`);
    } catch (cause) {
      throw new Error(`Shadow journal 写入失败: ${(cause as Error).message}`, { cause });
    }
    entries = next;
  }

  return {
    /** Oldest first. */
    list: (): readonly ShadowCaptureEntry[] => entries,
    begin(captureId: string, reason: CaptureReason): void {
      const entry = { schemaVersion: 1, workspaceId, captureId, reason, status: "pending" } as const;
      // `slice(1 - MAX_ENTRIES)` keeps the newest 199, so with this one there are at most 200 and
      // the oldest drops out, whatever its status.
      write([...entries.slice(1 - MAX_ENTRIES), { ...entry, startedAt: Date.now(), roots: [] }]);
    },
    end(captureId: string, end: CaptureEnd): void {
      // The fields of `end` win over those of the entry. With an unknown id nothing changes,
      // though the file is still written.
      write(entries.map((entry) => (entry.captureId === captureId ? { ...entry, ...end } : entry)));
    },
  };
}

/**
 * A missing or blank file gives an empty journal without a warning. Any other failure to read or
 * parse it warns, deletes the file and starts empty, so opening the workspace can go on.
 */
function readEntries(path: string, workspaceId: string): ShadowCaptureEntry[] {
  try {
    const text = readFileSync(path, "utf8");
    if (!text.trim()) return [];
    const stored: unknown = JSON.parse(text);
    if (!isRecord(stored)) throw new Error("journal 根节点不是对象");
    const { schemaVersion, entries } = stored;
    if (schemaVersion !== 1) throw new Error(`journal schemaVersion 不受支持: ${String(schemaVersion)}`);
    if (!Array.isArray(entries)) throw new Error("journal entries 不是数组");
    // Entries that are malformed or belong to another workspace are left out here, and vanish from
    // the file with the next write.
    const valid = entries.filter(isEntry).filter((entry) => entry.workspaceId === workspaceId);
    const dropped = entries.length - valid.length;
    if (dropped > 0) console.warn(`[Shadow Git] journal 丢弃 ${dropped} 条非法记录: ${path}`);
    return valid;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return [];
    console.warn(`[Shadow Git] journal 不可用，降级为空 journal (${path}):`, error);
    rmSync(path, { force: true });
    return [];
  }
}

function isEntry(entry: unknown): entry is ShadowCaptureEntry {
  if (!isRecord(entry)) return false;
  const hasText = (field: string) => typeof entry[field] === "string" && entry[field] !== "";
  const { schemaVersion, reason, status, startedAt, completedAt, roots } = entry;
  const isKnown = schemaVersion === 1 && CAPTURE_REASONS.some((known) => known === reason);
  if (!isKnown || !hasText("captureId") || !Number.isFinite(startedAt) || !Array.isArray(roots)) return false;
  if (status === "pending") return true;
  // An unknown status is measured as a completed one here, and turned down by the last check
  // below.
  const isWhole = status === "failed" ? hasText("error") : hasText("commitId") && hasText("treeSha");
  return isWhole && Number.isFinite(completedAt) && (status === "failed" || status === "completed");
}
