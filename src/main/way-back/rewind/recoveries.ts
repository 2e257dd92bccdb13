/** The rewinds that a session has had: which can be undone, undoing one, and finding those that a crash cut off. */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { diskReason } from "@riziro/storage/files";
import { createRewindStore, type RewindStore } from "@riziro/storage/rewind";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { RewindRecoverySummary, RewindUndoRequest, RewindUndoResult } from "@riziro/shared/messages";
import { describeRewind } from "@riziro/shared/sessions";
import { compareFiles, preparePutBack } from "./backup";
import { removeLeftovers } from "./file-port";
import { tellChange } from "./followed";
import { leaveNotice, leaveNoticeOfCutOff, leaveNoticeOfUndo } from "./notice";
import type { RewindPorts } from "./ports";
import { listRecoveries, readRecovery, writeRecovery, type Recovery, type RewindCaller } from "./recovery-records";
import { RewindError } from "./rewind-error";
import { checkRevision, readSession, revisionOf } from "./session-view";

/**
 * A short mark of where the log ends, such as "12:abc" for twelve messages, or "0:" for an empty
 * log. It is compared with the mark in a recovery's record to see whether the log has changed
 * since.
 */
export async function logEndOf({ sessions }: RewindPorts, sessionId: string): Promise<string> {
  const { total, messages } = await sessions.readPage(sessionId, { tail: 1 });
  return `${total}:${messages[0]?.uuid ?? ""}`;
}

/** The last rewind that stands. Its files can come back also when the conversation has gone on. */
async function newestOf(ports: RewindPorts, recoveries: readonly Recovery[]) {
  // Takes the first that is not undone, so it relies on the order in which `listRecoveries` gives
  // them.
  const recovery = recoveries.find(({ metadata }) => !metadata.undone);
  // A session that now belongs to another workspace, or works in another folder, has no newest
  // rewind. `refusalOf` then refuses each of its recoveries.
  if (!recovery || ports.sessions.getSession(recovery.sessionId)?.workspaceId !== recovery.metadata.workspaceId)
    return undefined;
  if (ports.sessions.foldersOf(recovery.sessionId).cwd !== recovery.metadata.cwd) return undefined;
  return { recovery, hasGoneOn: recovery.metadata.logEnd !== (await logEndOf(ports, recovery.sessionId)) };
}

type Newest = Awaited<ReturnType<typeof newestOf>>;

/**
 * The order of the checks decides which error the caller sees. Listing and undoing both ask here,
 * so what is refused at the undo is not offered in the list either.
 */
function refusalOf(recovery: Recovery, newest: Newest, caller: RewindCaller): RewindError | undefined {
  const { callerKey, fileActions, appliedRevision } = recovery.metadata;
  if (callerKey !== caller) return new RewindError("RECOVERY_REQUIRED", "恢复记录不属于当前调用方");
  if (!fileActions) return new RewindError("CAPABILITY_UNAVAILABLE", "工作区文件回退暂不支持撤销");
  if (!appliedRevision) return new RewindError("RECOVERY_REQUIRED", "恢复记录不存在或状态不可撤销");
  // Compares by identity, so `recovery` and `newest` must come from the same `listRecoveries`
  // call; a record read a second time would count as gone. When the conversation has gone on, only
  // files can come back, so a rewind without file actions has nothing left to undo.
  const isGone = recovery !== newest?.recovery || (newest.hasGoneOn && fileActions.length === 0);
  return isGone ? new RewindError("PLAN_STALE", "回退后会话已变化，不能安全覆盖恢复") : undefined;
}

export async function summarizeRecoveries(
  ports: RewindPorts,
  store: RewindStore,
  caller: RewindCaller,
): Promise<RewindRecoverySummary[]> {
  const recoveries = await listRecoveries(store);
  const newest = await newestOf(ports, recoveries);
  // Whoever is offered to undo it reads which files have changed, also later.
  if (newest) await ports.followFiles(newest.recovery.sessionId);
  // Only the newest is compared with the disk, and only if it has an applied revision; without one
  // `refusalOf` turns it down anyway.
  const files = newest?.recovery.metadata.appliedRevision ? await compareFiles(newest.recovery) : undefined;
  return recoveries.map((recovery) => {
    const { recoveryId, sessionId, createdAt, status, metadata } = recovery;
    const { plan, result, undone, undoBegun, appliedRevision } = metadata;
    const record = ports.sessions.getSession(sessionId);
    const isNewest = recovery === newest?.recovery;
    const isFilesOnly = isNewest && newest.hasGoneOn;
    // Once the conversation has gone on, an undo could only bring files back, so it is offered
    // only while some are pending. With 0 pending the entry stays in the list but cannot be
    // undone.
    const isPossible = !isNewest || !isFilesOnly || files?.pending.length !== 0;
    const undoable = !refusalOf(recovery, newest, caller) && isPossible;
    const unfinished = undoBegun ? "undo-unfinished" : "unfinished";
    return {
      recoveryId,
      createdAt,
      undoable,
      mode: plan.mode,
      target: plan.target,
      summary: describeRewind(plan, result),
      state: undone ? "undone" : status === "committed" ? "committed" : unfinished,
      isCurrent: isNewest && !isFilesOnly,
      ...(isNewest && files?.changedFiles.length && { changedFiles: files.changedFiles }),
      ...(undoable && record && { revision: revisionOf(appliedRevision!, record) }),
    };
  });
}

/** Under the session's lock. */
export async function undoRewind(
  ports: RewindPorts,
  store: RewindStore,
  { sessionId, recoveryId, expectedRevision }: RewindUndoRequest,
  caller: RewindCaller,
): Promise<RewindUndoResult> {
  const recoveries = await listRecoveries(store);
  const recovery = recoveries.find((each) => each.recoveryId === recoveryId);
  if (!recovery) throw new RewindError("RECOVERY_REQUIRED", "恢复记录不存在或不属于当前会话");
  const { undone, callerKey, appliedRevision } = recovery.metadata;
  // A repeated undo answers the stored result and changes nothing. This has to come before the
  // refusal: a recovery that is undone is no longer the newest and would be refused as stale.
  if (undone && callerKey === caller) return undone;
  const newest = await newestOf(ports, recoveries);
  const refusal = refusalOf(recovery, newest, caller);
  if (refusal) throw refusal;
  // `newest` exists here, since `refusalOf` lets through only the recovery that is the newest.
  const isFilesOnly = newest!.hasGoneOn;
  // When only files come back, the log has changed and is left alone, so no revision is compared.
  // Otherwise the session must match both what the caller last saw and what the rewind left
  // behind, or newer messages would be overwritten.
  if (!isFilesOnly) {
    const session = await readSession(ports, sessionId);
    checkRevision(session, expectedRevision);
    if (session.digest !== appliedRevision) throw new RewindError("PLAN_STALE", "回退后会话已变化，不能安全覆盖恢复");
  }

  const fail = (cause: unknown) => {
    throw new RewindError("RECOVERY_REQUIRED", `恢复记录撤销失败：${diskReason(cause)}`, { cause });
  };
  // Prepared before the record is marked: if this fails, the record keeps its former status and is
  // not taken for an undo that was cut off.
  const putBack = await preparePutBack(ports, store, recovery, { isFilesOnly }).catch(fail);
  // Written before any file is put back. If the process ends during `putBack`, `markInterrupted`
  // can tell by "applying" and `undoBegun` that an undo was under way, and not a rewind.
  const begun = await writeRecovery(store, recovery, "applying", { undoBegun: true }).catch(fail);
  const changedFiles = await putBack().catch(async (error: unknown) => {
    // If this record cannot be written either, that is only logged, so the caller still gets the
    // error that stopped the undo.
    await writeRecovery(store, begun, "recovery-required").catch(logRecordFailure);
    return fail(error);
  });
  await tellOf(ports, store, recovery, { isUndo: true, isFilesOnly });
  leaveNoticeOfUndo(ports, sessionId, isFilesOnly);
  const result = {
    ...(await undoResultOf(ports, recovery, isFilesOnly)),
    ...(changedFiles.length > 0 && { changedFiles }),
  };
  // By now everything is back, so a failure to write the record is logged and the caller still
  // gets the result.
  await writeRecovery(store, begun, "committed", { undone: result }).catch(logRecordFailure);
  if (result.mode !== "files") ports.historyRewritten(sessionId);
  return result;
}

export async function sessionsWithRewinds({ rewindDir, sessions }: RewindPorts): Promise<string[]> {
  // Without the folder there are no rewinds. Entries whose session no longer exists are passed
  // over.
  const ids = await readdir(rewindDir).catch(() => []);
  return ids.filter((id) => sessions.getSession(id));
}

/** Nothing is repaired: the person is told, and decides. While no rewind of the session runs. */
export async function markInterrupted(ports: RewindPorts, sessionId: string): Promise<void> {
  const store = createRewindStore(ports, sessionId);
  for (const { operationId } of await store.listJournals()) {
    const recovery = await readRecovery(store, operationId);
    // Only a record that still says "applying" was cut off. A journal whose record is finished, or
    // cannot be found, is merely removed.
    if (recovery?.status === "applying") await closeInterrupted(ports, store, recovery);
    else await store.removeJournal(operationId);
  }
}

async function closeInterrupted(ports: RewindPorts, store: RewindStore, recovery: Recovery): Promise<unknown> {
  const { sessionId, recoveryId, metadata } = recovery;
  console.warn(`[Agent 回退] 检测到未完成的回退: session=${sessionId} recovery=${recoveryId}`);
  // One leftover that cannot be removed does not keep the others from being tried, nor the record
  // from being closed.
  if (metadata.undoBegun) await Promise.allSettled((metadata.fileActions ?? []).map(removeLeftovers));
  const logEnd = await logEndOf(ports, sessionId);
  // The log is written last, by a rewind and by its undo.
  const isLogWritten = logEnd !== metadata.logEnd;
  await tellOf(ports, store, recovery, { isUndo: metadata.undoBegun === true, isFilesOnly: !isLogWritten });
  // An undo that got as far as the log is recorded as undone, with the same kind of result that
  // `undoRewind` stores.
  if (isLogWritten && metadata.undoBegun) {
    return writeRecovery(store, recovery, "committed", { undone: await undoResultOf(ports, recovery) });
  }
  ports.sessions.updateSession(sessionId, { completedButUnconfirmed: true }, { touchUpdatedAt: false });
  if (!isLogWritten) {
    // A plan that would have kept all its files as they were cannot have left any half done, so
    // the agent is told nothing.
    if (metadata.plan.files?.some(({ action }) => action !== "keep")) leaveNoticeOfCutOff(ports, sessionId);
    return writeRecovery(store, recovery, "recovery-required");
  }
  leaveNotice(ports, metadata.plan, metadata.plan.files, recoveryId);
  // The new end of the log goes on record. With the old one, `newestOf` would at once find that
  // the conversation had gone on, and only the files could be undone.
  return writeRecovery(store, recovery, "committed", { logEnd });
}

/**
 * Tells the keepers of session data about an undo or an interrupted rewind. A failure is only
 * logged, for the files and the log are already as they are and the record must still be written.
 */
async function tellOf(
  ports: RewindPorts,
  store: RewindStore,
  { recoveryId: id, metadata: { plan, messageVersion, fileActions } }: Recovery,
  { isUndo, isFilesOnly }: { isUndo: boolean; isFilesOnly: boolean },
): Promise<void> {
  try {
    // The saved log is preferred because the session's own may already have lost the turns in
    // question, and `tellChange` needs their messages to name the prompts, runs and calls. Without
    // a saved version the present log is read.
    const saved = messageVersion && (await store.readVersion(messageVersion));
    const messages = saved
      ? (JSON.parse(saved.toString()) as SDKMessage[])
      : (await readSession(ports, plan.sessionId)).messages;
    const isOfConversation = plan.conversation !== undefined && !isFilesOnly;
    const files = fileActions?.map(({ rootPath, relativePath }) => join(rootPath, relativePath));
    await tellChange(ports, { id, plan, messages, isUndo, isOfConversation, files });
  } catch (error) {
    console.warn("[Agent 回退] 未能告知恢复:", error);
  }
}

async function undoResultOf(ports: RewindPorts, recovery: Recovery, isFilesOnly = false): Promise<RewindUndoResult> {
  const { sessionId, recoveryId, metadata } = recovery;
  const mode = isFilesOnly ? "files" : metadata.plan.mode;
  // Read only now, after the log is back, so the caller gets the revision that its next request
  // has to match.
  const { revision } = await readSession(ports, sessionId);
  return { status: "committed", sessionId, planId: metadata.planId, recoveryId, revision, mode };
}

const logRecordFailure = (error: unknown) => console.warn("[Agent 回退] 写入恢复记录失败:", error);
