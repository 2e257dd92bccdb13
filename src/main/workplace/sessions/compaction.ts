/**
 * Moves long texts out of the logs of earlier versions. The new log is written beside the old one, while the session can
 * be used as ever; only the exchange holds the session, and it does not happen when the log has changed meanwhile.
 */
import { copyFile, mkdir, open, readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { createAgentPayloadCodec, hashOfText, STORED_LINE_MAX_BYTES, type PayloadCodec } from "@riziro/storage/blobs";
import { fileStamp, flushAll, renamePatiently } from "@riziro/storage/files";
import { compactLog, type CompactedLines, type SessionIndexStore } from "@riziro/storage/sessions";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { SessionCompactionStats } from "@riziro/shared/messages";
import type { WithSessionLock } from "../session-locks";

interface CompactionParts {
  index: SessionIndexStore;
  messagePath(sessionId: string): string;
  /** False while its project is away. */
  isAtHand(sessionId: string): boolean;
  payloadCodec: PayloadCodec<SDKMessage>;
  wasExchanged(sessionId: string): void;
  isBusy(sessionId: string): boolean;
  withSessionLock: WithSessionLock;
  backupsDir: string;
}

const LOCK = { running: "会话正在运行", meanwhile: "正在整理会话记录，请稍候再试" };
/**
 * 7 × 86,400,000 ms is 604,800,000 ms, or seven days.
 */
const BACKUP_LIFE_MS = 7 * 86_400_000;

/** Counts as if the texts were stored. */
const trialCodec = createAgentPayloadCodec({
  // Hash and size come from the text alone, so a preview can count blobs without storing one; the
  // size is in UTF-8 bytes, not characters.
  write: (_, text) => ({ hash: hashOfText(text), bytes: Buffer.byteLength(text) }),
  read: async () => undefined,
});

export function createCompaction(parts: CompactionParts) {
  const { index, messagePath, isAtHand } = parts;

  // Runs one session after the other and adds up what the callback found. A failure is noted with
  // its session and the rest still get their turn, so the result can hold both totals and errors.
  async function overAll(compact: (id: string, path: string) => Promise<CompactedLines | "skipped" | undefined>) {
    const stats = { scannedFiles: 0, rewrittenFiles: 0, rewrittenLines: 0, charsBefore: 0, charsAfter: 0 };
    const total: SessionCompactionStats = { ...stats, blobRefs: 0, blobCount: 0, blobBytes: 0, skippedFiles: 0 };
    const errors: { sessionId: string; error: string }[] = [];
    // Keyed by hash, so a text shared between logs counts once: 5,000 bytes referred to from three
    // logs give blobRefs 3, blobCount 1 and blobBytes 5,000.
    const blobs = new Map<string, number>();
    for (const { id } of index.list(true)) {
      try {
        const size = isAtHand(id) ? await sizeOf(messagePath(id)) : undefined;
        if (size === undefined) continue;
        total.scannedFiles++;
        // A file no larger than the limit for one line cannot hold a line above it, so it counts
        // as scanned but is not read.
        const found = size > STORED_LINE_MAX_BYTES ? await compact(id, messagePath(id)) : undefined;
        if (found === "skipped") total.skippedFiles++;
        if (typeof found !== "object" || found.lines === 0) continue;
        total.rewrittenFiles++;
        total.rewrittenLines += found.lines;
        total.charsBefore += found.charsBefore;
        total.charsAfter += found.charsAfter;
        total.blobRefs! += found.refs.length;
        for (const { hash, bytes } of found.refs) blobs.set(hash, bytes);
      } catch (error) {
        console.error(`[存储管理] 整理会话记录失败 (${id}):`, error);
        errors.push({ sessionId: id, error: (error as Error).message });
      }
    }
    total.blobCount = blobs.size;
    total.blobBytes = [...blobs.values()].reduce((sum, bytes) => sum + bytes, 0);
    return { ...total, ...(errors.length > 0 && { errors }) };
  }

  async function compactOne(id: string, path: string, backupDir: string): Promise<CompactedLines | "skipped"> {
    if (parts.isBusy(id)) return "skipped";
    // Taken before the log is read, so that anything appended during the rewrite shows as a
    // different stamp at the exchange.
    const before = fileStamp(path);
    // In the same folder as the log, so the later rename stays within one file system. Opening it
    // with "w" empties whatever an interrupted run left there.
    const next = `${path}.compacting`;
    try {
      const file = await open(next, "w", 0o600);
      let found: CompactedLines;
      try {
        found = await compactLog(path, id, parts.payloadCodec, (piece) => file.writeFile(piece));
        // The content has to be on disk before the rename, or a crash could leave the log's name
        // on an incomplete file.
        await file.sync();
      } finally {
        await file.close();
      }
      // Nothing was moved out, so the log stays, no backup is made, and the finally block removes
      // the copy.
      if (found.lines === 0) return found;
      await mkdir(backupDir, { recursive: true, mode: 0o700 });
      await copyFile(path, join(backupDir, `${id}.jsonl`));
      // The old log must be kept durably before the exchange replaces it.
      await flushAll(join(backupDir, `${id}.jsonl`));
      // Tells a refused claim from a failed exchange: if the work never began, the session counts
      // as skipped, otherwise the error goes on to the caller.
      let isHeld = false;
      const exchange = () => {
        isHeld = true;
        // Messages are appended in one go, so none can come between the look and the exchange.
        if (fileStamp(path) !== before) return "skipped";
        renamePatiently(next, path);
        parts.wasExchanged(id);
        return found;
      };
      return await parts.withSessionLock(id, LOCK, exchange).catch((error: unknown) => {
        if (!isHeld) return "skipped";
        throw error;
      });
    } finally {
      // After a successful exchange the file no longer has this name; force lets that pass without
      // an error.
      await rm(next, { force: true });
    }
  }

  return {
    /** Writes nothing. */
    previewCompaction: (): Promise<SessionCompactionStats> => overAll((id, path) => compactLog(path, id, trialCodec)),

    async compactLogs(): Promise<SessionCompactionStats> {
      index.assertWritable();
      // One folder for the whole run, named by its start in milliseconds; the removal of old
      // backups reads the age from this name.
      const backupDir = join(parts.backupsDir, String(Date.now()));
      return overAll((id, path) => compactOne(id, path, backupDir));
    },

    async removeOldCompactionBackups(): Promise<void> {
      const names = await readdir(parts.backupsDir).catch((): string[] => []);
      // Kept are only names that are numbers within the last seven days. Any other text becomes
      // NaN, for which the comparison is false, so it is removed as well.
      const old = names.filter((name) => !(Number(name) > Date.now() - BACKUP_LIFE_MS));
      for (const name of old) await rm(join(parts.backupsDir, name), { recursive: true, force: true });
    },
  };
}

/**
 * Undefined for a missing log, for one that cannot be looked at and for anything but a plain file;
 * such sessions are passed over, not reported as errors.
 */
const sizeOf = (path: string): Promise<number | undefined> =>
  stat(path).then(
    (file) => (file.isFile() ? file.size : undefined),
    () => undefined,
  );
