/**
 * The way back: a session returns to an earlier point, with its conversation, its files or both. One plan
 * (`planRestore`) serves dialog and restore: it reverses the agent's steps, merges around later edits, and leaves
 * doubtful files unless the person ticks them. Whatever it replaces can be fetched for a month.
 *
 * A rewind previews again under the session's lock, saves what it will change, restores the files and only then cuts
 * the conversation, so one that was cut off can be repeated or undone. What else the conversation has made (charts, its
 * plan, children at work) follows the log there and back, through the `onRewind` of `sessions.addSessionData`.
 */
import { join } from "node:path";
import { createRewindStore } from "@riziro/storage/rewind";
import { createKeyedQueue } from "@riziro/storage/work";
import type {
  RewindExecuteRequest,
  RewindPlan,
  RewindRefineRequest,
  RewindRequest,
  RewindUndoRequest,
} from "@riziro/shared/messages";
import { executePlan } from "./execution";
import { planRewind } from "./planning";
import type { RewindPorts } from "./ports";
import { markInterrupted, sessionsWithRewinds, summarizeRecoveries, undoRewind } from "./recoveries";
import { readRecovery, type RewindCaller } from "./recovery-records";
import * as sent from "./inputs";
import { RewindError } from "./rewind-error";

export { registerRewindHandlers } from "./handlers";
export { createNoticeCompanion } from "./notice";

export type Rewind = ReturnType<typeof createRewind>;

interface StoredPlans {
  callerKey: RewindCaller;
  plans: Record<string, { plan: RewindPlan } | undefined>;
}

const LOCK_TEXTS = { running: "会话正在运行中，请停止后再回退", meanwhile: "会话正在回退，请稍候再试" };

export function createRewind(ports: RewindPorts) {
  /** Who reads a session's records waits for the rewind that writes them: one that is found open was cut off. */
  const records = createKeyedQueue();

  function storeOf(sessionId: string) {
    if (ports.sessions.getSession(sessionId)) return createRewindStore(ports, sessionId);
    throw new RewindError("SESSION_NOT_FOUND", `Agent 会话不存在: ${sessionId}`);
  }
  const withRecords = <Result>(sessionId: string, work: () => Promise<Result>) =>
    records.run(sessionId, () => markInterrupted(ports, sessionId).then(work));
  const alone = <Result>(sessionId: string, work: () => Promise<Result>) =>
    ports.sessions.withSessionLock(sessionId, LOCK_TEXTS, () => withRecords(sessionId, work));

  async function prepare(request: RewindRequest, callerKey: RewindCaller, including?: readonly string[]) {
    const plan = await planRewind(ports, sent.readPrepare(request), including);
    const { planId: recoveryId, sessionId, createdAt } = plan;
    const metadata: StoredPlans = { callerKey, plans: { [recoveryId]: { plan } } };
    await storeOf(sessionId).writeManifest({ recoveryId, sessionId, status: "ready", createdAt, refs: [], metadata });
    return { plan };
  }

  /** A plan exists only for who prepared it. */
  async function findPlan(sessionId: string, planId: string, caller: RewindCaller): Promise<RewindPlan | undefined> {
    const stored = (await storeOf(sessionId).readManifest(planId))?.metadata as Partial<StoredPlans> | undefined;
    return stored?.callerKey === caller ? stored.plans?.[planId]?.plan : undefined;
  }

  return {
    prepare,

    async refine(request: RewindRefineRequest, caller: RewindCaller) {
      const { sessionId, previousPlanId, excludedItemIds, includedItemIds } = sent.readRefine(request);
      const plan = await findPlan(sessionId, previousPlanId, caller);
      if (!plan) throw new RewindError("PLAN_STALE", "原回退计划不存在或不属于当前会话");
      if (!plan.capability.supportsRefine && (excludedItemIds.length > 0 || !includedItemIds)) {
        throw new RewindError("CAPABILITY_UNAVAILABLE", "当前回退不支持按文件剔除");
      }
      if (excludedItemIds.length > 0) throw new RewindError("TARGET_NOT_FOUND", "excludedItemIds 不属于原回退计划");
      const wanted = new Set(includedItemIds);
      const including =
        plan.files?.filter(({ itemId, choice }) => choice && wanted.has(itemId)).map(({ path }) => path) ?? [];
      if (including.length < wanted.size) throw new RewindError("TARGET_NOT_FOUND", "includedItemIds 不属于原回退计划");
      return prepare(
        { sessionId, mode: plan.mode, target: plan.target, expectedRevision: plan.revision },
        caller,
        including,
      );
    },

    async execute(request: RewindExecuteRequest, caller: RewindCaller) {
      const { sessionId, planId, expectedRevision } = sent.readExecute(request);
      const plan = await findPlan(sessionId, planId, caller);
      if (!plan) throw new RewindError("PLAN_STALE", "回退计划不存在或不属于当前调用方/会话");
      return alone(sessionId, () => executePlan(ports, storeOf(sessionId), plan, { expectedRevision, caller }));
    },

    async undo(request: RewindUndoRequest, caller: RewindCaller) {
      const checked = sent.readUndo(request);
      const store = storeOf(checked.sessionId);
      return alone(checked.sessionId, () => undoRewind(ports, store, checked, caller));
    },

    async listRecoveries(sessionId: string, caller: RewindCaller) {
      const store = storeOf(sent.readSessionId(sessionId));
      return withRecords(sessionId, () => summarizeRecoveries(ports, store, caller));
    },

    /** Undefined when there was none, or it is no longer kept. */
    async replacedFile(sessionId: string, recoveryId: string, path: string): Promise<Uint8Array | undefined> {
      const store = storeOf(sessionId);
      const recovery = await readRecovery(store, recoveryId);
      const action = recovery?.metadata.fileActions?.find((each) => join(each.rootPath, each.relativePath) === path);
      return action && store.readVersion(action.before);
    },

    /** At the start: a session whose rewind was cut off shows as unread, and says so when it is opened. */
    async findInterrupted(): Promise<void> {
      for (const sessionId of await sessionsWithRewinds(ports)) {
        await withRecords(sessionId, async () => {}).catch((error: unknown) =>
          console.warn(`[Agent 回退] 无法检查恢复记录: session=${sessionId}`, error),
        );
      }
    },
  };
}
