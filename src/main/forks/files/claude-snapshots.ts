/** Puts files back from the copies that Claude's program makes before its own tools change them. */
import { copyFile, mkdir, unlink } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { errorCode, realPathOf, resolveWithoutLinks } from "@riziro/session-store/files";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { FileRewindResult } from "@riziro/shared/messages";
import type { SessionFolders, StoredAgentSession } from "../../sessions";
import { claudeTranscript, fileHistoryOf, turnOfHistoryLine } from "../conversation/claude-transcript";
import { findCutPoint } from "../conversation/cut-point";
import { findTranscript, readTranscript } from "../conversation/runtime-memory";
import type { TranscriptLine } from "../conversation/transcript-form";

type TranscriptRecord = TranscriptLine["record"];

interface Backup {
  /** Without one the file did not exist. */
  backupFileName: string | null;
}

/** A turn's snapshot has the files that were known when it began, and each that it touches besides gets a line. */
interface HistoryLine {
  snapshot?: { trackedFileBackups?: Record<string, Backup> };
  trackingPath?: string;
  backup?: Backup;
}

/**
 * Finds the record in the stored transcript where the kept messages end, takes the prompts after
 * it, and puts files back to their oldest backup from those turns. A refusal comes before a file
 * is touched; later, a failure at one file skips only that file.
 */
export async function rewindFilesFromSnapshot(
  session: StoredAgentSession,
  folders: SessionFolders,
  kept: readonly SDKMessage[],
  attachedDirectories: readonly string[],
): Promise<FileRewindResult> {
  const refuse = (error: string) => ({ canRewind: false, error });
  const isClear = kept.length === 0;
  const { sdkSessionId } = session;
  if (!sdkSessionId)
    return refuse(isClear ? "会话还没有 SDK session，文件未回退" : "会话没有 SDK session ID，文件未回退");
  const file = await findTranscript(session, folders);
  const records = (file ? await readTranscript(file) : []).map(({ record }) => record);
  const lastKept = isClear
    ? -1
    : findCutPoint(kept, records.map(claudeTranscript.meaningOf), claudeTranscript.nameOf)?.line;
  if (lastKept === undefined) return refuse("无法从 SDK session 中解析 user message UUID");
  const dropped = records.slice(lastKept + 1);
  const prompts = dropped.filter(isPrompt);
  const [prompt] = prompts;
  // When turns are kept and no prompt follows them, there is nothing to undo, and that counts as
  // success.
  if (!prompt)
    return isClear ? refuse("无法从 SDK session 中解析首条 user message UUID") : { canRewind: true, filesChanged: [] };
  // Relative backup names are resolved against this session's folder, so those noted in another
  // folder would lead to the wrong files.
  if ((await realPathOf(String(prompt["cwd"]))) !== (await realPathOf(folders.cwd))) {
    return refuse("文件快照取自另一个文件夹，文件未回退");
  }
  // The search covers the whole transcript, not just the dropped part: a backup line belongs to
  // its turn by uuid, not by its place.
  const backups = backupsOf(records, prompts);
  if (!backups) return refuse("目标消息无文件快照记录（会话可能在启用文件检查点前创建）");

  const filesChanged: string[] = [];
  const skippedFiles: string[] = [];
  for (const [name, backup] of backups) {
    try {
      const path = placeAmong([folders.cwd, ...attachedDirectories], resolve(folders.cwd, name));
      if (backup === null) await unlink(path);
      else {
        // The folder may have been removed since the backup was made.
        await mkdir(dirname(path), { recursive: true });
        await copyFile(resolveWithoutLinks(fileHistoryOf(folders, sdkSessionId), backup), path);
      }
      filesChanged.push(name);
    } catch (error) {
      // The file should not exist and is already gone, so it counts neither as changed nor as
      // skipped.
      if (backup === null && errorCode(error) === "ENOENT") continue;
      console.warn(`[Agent 会话] rewindFiles: 恢复失败 ${name}:`, error);
      skippedFiles.push(name);
    }
  }
  console.info(`[Agent 会话] rewindFilesFromSnapshot 完成: ${filesChanged.length} 个文件已恢复`);
  return { canRewind: true, filesChanged, ...(skippedFiles.length > 0 && { skippedFiles, incomplete: true }) };
}

/**
 * Assistant and sidechain records have no results at all, so the comparison with 0 fails for them
 * too, as it does for a user record that carries tool results.
 */
function isPrompt(record: TranscriptRecord): boolean {
  const { results, endsCompaction } = claudeTranscript.meaningOf(record);
  return results?.length === 0 && !endsCompaction && !record["isMeta"];
}

/** A file's first backup in these turns is what it was before them: it is made before the first change. */
function backupsOf(records: readonly TranscriptRecord[], prompts: readonly TranscriptRecord[]) {
  const byTurn = Map.groupBy(records, turnOfHistoryLine);
  const linesOf = (prompt: TranscriptRecord) => (byTurn.get(String(prompt["uuid"])) ?? []) as HistoryLine[];
  // Without a line for the first dropped turn, the state before it is unknown. Later turns may
  // lack lines.
  if (linesOf(prompts[0]!).length === 0) return undefined;
  const backups = new Map<string, string | null>();
  for (const { snapshot, trackingPath, backup } of prompts.flatMap(linesOf)) {
    const named = trackingPath && backup ? { [trackingPath]: backup } : (snapshot?.trackedFileBackups ?? {});
    for (const [name, { backupFileName }] of Object.entries(named)) {
      // If a.txt has backup v1 in the first dropped turn and v2 in the next, v1 stays. The test is
      // `has`, because null is a real value here: the file did not exist.
      if (!backups.has(name)) backups.set(name, backupFileName);
    }
  }
  return backups;
}

/**
 * The first root that accepts the path wins. If none does, the throw lands in the caller's loop,
 * which skips that file.
 */
function placeAmong(roots: readonly string[], path: string): string {
  for (const root of roots) {
    try {
      return resolveWithoutLinks(root, path);
    } catch {
      // It may lie in the next one.
    }
  }
  throw new Error(`拒绝路径越界 ${path}`);
}
