/** Carries a plan out. Files go first: until the conversation is cut, the same rewind can be asked for again. */
import { diskReason } from "@riziro/storage/files";
import type { RewindStore } from "@riziro/storage/rewind";
import type { RewindExecuteRequest, RewindPlan, RewindPlanItem, RewindResult } from "@riziro/shared/messages";
import { haveSameEffect } from "@riziro/shared/sessions";
import type { AbandonedOperation } from "../../workplace/git";
import { backUp, withAfterRevisions } from "./backup";
import { keptCountOf, tellChange } from "./followed";
import { changedFolders } from "./folders";
import { endAll, leftRunning } from "./left-running";
import { leaveNotice, pathsOf } from "./notice";
import type { RewindPorts } from "./ports";
import { logEndOf } from "./recoveries";
import { writeRecovery, type Recovery, type RewindCaller } from "./recovery-records";
import { RewindError } from "./rewind-error";
import { checkRevision, readSession } from "./session-view";
import { contentsPutAside, includedPathsOf, recordedTurns, turnFiles } from "./turn-files";

/**
 * Thirty days in milliseconds. Each rewind that gets as far as a result then asks the store to
 * drop recovery records older than this.
 */
const KEPT_FOR_MS = 30 * 24 * 60 * 60_000;

/** Under the session's lock. It throws only while no file and no message has been changed. */
export async function executePlan(
  ports: RewindPorts,
  store: RewindStore,
  plan: RewindPlan,
  { expectedRevision, caller }: Pick<RewindExecuteRequest, "expectedRevision"> & { caller: RewindCaller },
): Promise<RewindResult> {
  const { sessionId, planId, mode, shadowTurns = [] } = plan;
  const session = await readSession(ports, sessionId);
  checkRevision(session, expectedRevision);
  // Both must match the session just read: the revision the caller expects and the one the plan
  // was made from. A caller who knows the newest revision still cannot run a plan made for an
  // earlier one.
  checkRevision(session, plan.revision);
  // The person has agreed to what they were shown, and to nothing else.
  async function checkFiles(): Promise<void> {
    const putAside = await contentsPutAside(ports, sessionId, plan.stashes);
    // The same computation that apply later makes with restoreTurns, here with previewTurns. Its
    // outcome is compared by effect with the plan's files, and a plan without files counts as an
    // empty list.
    const now = await turnFiles(ports.captures.previewTurns, sessionId, shadowTurns, includedPathsOf(plan), putAside);
    if (!haveSameEffect(now.items, plan.files ?? [])) throw new RewindError("CONFLICT", "文件在回退前已变化");
  }
  // Checked once before anything running is ended, so that a plan that no longer fits is refused
  // without stopping that work.
  await checkFiles();
  const left = await leftRunning(ports, session.messages, plan);
  // What endAll returns does not hold the rewind up; it is passed on to the caller as
  // stillRunning.
  const stillRunning = await endAll(left);
  // Until then they may have written.
  if (left.length > 0) await checkFiles();
  // The record must be on disk as "applying" before apply touches a file, so a failure of the
  // backup or of that write ends here with one message.
  const recovery = await backUp(ports, store, session, plan, caller)
    .then(async (saved) => writeRecovery(store, saved, "applying", { logEnd: await logEndOf(ports, sessionId) }))
    .catch((cause: unknown) => {
      throw new Error(`无法保存回退前的状态，没有做任何改动：${diskReason(cause)}`, { cause });
    });

  // A failure inside apply comes back as error text together with what was done until then,
  // because the steps below need both.
  const { items, fileActions, abandoned, isCut, error } = await apply(
    ports,
    recovery,
    keptCountOf(session.messages, plan),
  );
  // An error with no operation abandoned and no item beyond "keep" is thrown, and the record goes
  // to "ready". If, say, one file was restored and cutting the conversation then failed, the call
  // returns "recovery-required" instead, with the error and the items in it.
  if (error !== undefined && abandoned.length === 0 && !items?.some(({ action }) => action !== "keep")) {
    await afterwards("写入恢复记录", () => writeRecovery(store, recovery, "ready"));
    throw new Error(error);
  }
  const status = error === undefined ? "committed" : "recovery-required";
  // An operation that could not be abandoned is missing from this set, so its root stays listed in
  // openOperations of the result.
  const abandonedIn = new Set(abandoned.map(({ root }) => root));
  const result: RewindResult = {
    sessionId,
    planId,
    status,
    mode,
    recoveryId: recovery.recoveryId,
    ...(error !== undefined && { error }),
    ...(isCut && { conversation: { removedCount: plan.conversation!.removedMessageUuids.length } }),
    ...(items && { items, files: pathsOf(items) }),
    ...(stillRunning.length > 0 && { stillRunning }),
    openOperations: plan.openOperations?.filter(({ root }) => !abandonedIn.has(root)) ?? [],
    undoable: false,
  };

  const { messages } = session;
  const files = items && writtenPaths(items);
  await afterwards("告知回退", () =>
    tellChange(ports, { id: recovery.recoveryId, plan, messages, isUndo: false, isOfConversation: isCut, files }),
  );
  // When the conversation was not cut, the notice is given the mode "files", whatever the plan
  // asked for.
  await afterwards("写入回退上下文", () =>
    leaveNotice(ports, { ...plan, mode: isCut ? mode : "files" }, items, recovery.recoveryId),
  );
  await afterwards("写入恢复记录", async () => {
    // Read again, not taken from the session above: the digest and the log end have to describe
    // the state after the cut and the notice.
    const appliedRevision = (await readSession(ports, sessionId)).digest;
    const logEnd = await logEndOf(ports, sessionId);
    const folders = await changedFolders(recovery.metadata.folders ?? []);
    await writeRecovery(store, recovery, status, { fileActions, folders, abandoned, appliedRevision, logEnd, result });
    // Reached only when the record has been written, since afterwards swallows a failure in any
    // line before it and undoable then stays false. Without fileActions there is nothing to undo
    // the files by.
    result.undoable = fileActions !== undefined;
  });
  await afterwards("清理旧的恢复记录", () => store.collectGarbage({ olderThan: Date.now() - KEPT_FOR_MS }));
  if (isCut) ports.historyRewritten(sessionId);
  return result;
}

async function apply(ports: RewindPorts, recovery: Recovery, keptCount: number) {
  const { plan } = recovery.metadata;
  const { sessionId, shadowTurns, conversation, files } = plan;
  const done: Pick<RewindResult, "items"> &
    Pick<Recovery["metadata"], "fileActions"> & { abandoned: AbandonedOperation[] } = { abandoned: [] };
  try {
    if (shadowTurns) {
      // First: nothing may take that work out of the files while it lies nowhere else.
      for (const stash of plan.stashes?.toReversed() ?? []) await ports.repositories.putBackStash(stash);
      const going = files?.flatMap(({ action, path }) => (action === "keep" ? [] : path)) ?? [];
      // Asked for before restoreTurns changes the files, and covers both the paths that go back
      // and those the turns staged, each once. A failure here gives undefined, which skips the
      // unstaging at the end but not the rewind.
      const staged = await stagedByTurns(ports, sessionId, shadowTurns)
        .then((paths) => ports.repositories.stagedAsTheyAre([...new Set([...going, ...paths])]))
        .catch(() => undefined);
      const putAside = await contentsPutAside(ports, sessionId, plan.stashes);
      const including = includedPathsOf(plan);
      const { items } = await turnFiles(ports.captures.restoreTurns, sessionId, shadowTurns, including, putAside);
      const planned = new Map(files?.map((item) => [item.path, item]));
      // Fields of the actual outcome win over the planned ones; the plan fills in only what the
      // outcome leaves out.
      done.items = items.map((item) => ({ ...planned.get(item.path), ...item }));
      for (const operation of plan.openOperations ?? []) {
        // Each operation gets its own afterwards, so one that fails is logged and the next is
        // still tried.
        await afterwards("取消未完成的 Git 操作", async () =>
          done.abandoned.push(await ports.repositories.abandonOperation(operation)),
        );
      }
      // Last: an operation is kept with all that it has staged, so that it can go on.
      await afterwards("取消暂存", () => staged && ports.repositories.unstage(staged));
    }
    // Set before the check for failed writes, so that the error path below still returns
    // fileActions and the record can keep them.
    done.fileActions = withAfterRevisions(recovery, done.items);
    // With its turns gone from the log, nobody could try that file again.
    const unwritten = done.items?.find(({ reason }) => reason === "write-failed");
    if (unwritten) throw new Error(`无法写入 ${unwritten.relativePath}：${unwritten.detail}`);
    // Comes last, after every file was written: a throw above leaves the log whole, and the turns
    // can still be named in another attempt.
    if (conversation) await ports.conversations.cutConversation(sessionId, keptCount);
    return { ...done, isCut: conversation !== undefined, error: undefined };
  } catch (error) {
    console.error(`[Agent 回退] 回退失败: session=${sessionId}`, error);
    return { ...done, isCut: false, error: diskReason(error) };
  }
}

const writtenPaths = (items: readonly RewindPlanItem[]) =>
  items.flatMap(({ action, path }) => (action === "keep" ? [] : path));

const stagedByTurns = async (ports: RewindPorts, sessionId: string, turnIds: readonly string[]) =>
  (await recordedTurns(ports, sessionId, turnIds)).flatMap(({ staged = [] }) => staged);

/** What has taken effect is reported as that, whatever fails behind it. */
async function afterwards(name: string, step: () => unknown): Promise<void> {
  // Awaiting inside the try catches a synchronous throw as well as a rejected promise.
  try {
    await step();
  } catch (error) {
    console.warn(`[Agent 回退] ${name}失败（不影响回退结论）:`, error);
  }
}
