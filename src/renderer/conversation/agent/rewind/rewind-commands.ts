/** A rewind as the page drives it: plan, ask the person, carry out, and send again what is to be sent again. */
import type { RewindMode, RewindPlan, RewindRecoverySummary, RewindResult } from "@riziro/shared/messages";
import { haveSameEffect } from "@riziro/shared/sessions";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { isStillAt, notePlace, type NotedPlace } from "../../../lib/hands";
import { toast } from "../../../lib/toast";
import type { Store } from "../../../state";
import { refreshHistory } from "../../../state/agents";
import { markCore } from "../../../state/core-target/core-target-atoms";
import { keepEditedMessage } from "../../../state/drafts/edited-messages";
import { focusHome } from "../../../state/keys";
import { requestFollowAtom } from "../../../timeline";
import { returnToComposer } from "../sending/agent-message";
import { submitAgentMessage } from "../sending/send-draft";
import {
  changesGit,
  filesInWords,
  rewindStateOf,
  shownFilesOf,
  type Rewinding,
  type RewindOrder,
} from "./rewind-state";

const hasCode = (error: unknown, ...codes: string[]) =>
  error instanceof Error && "code" in error && codes.includes(String(error.code));

/** One request of a session at a time: a second click does nothing. */
async function alone(store: Store, sessionId: string, work: () => Promise<void>): Promise<void> {
  const { isAsking } = rewindStateOf(sessionId);
  if (store.get(isAsking)) return;
  store.set(isAsking, true);
  await work().finally(() => store.set(isAsking, false));
}

async function prepare(
  sessionId: string,
  order: RewindOrder,
  mode: RewindMode,
  { files: known = [], includedIds }: Partial<Rewinding> = {},
): Promise<Rewinding> {
  const { target } = order;
  try {
    const { plan } = await desktopAPI.prepareRewind({ sessionId, target, mode });
    return { order, plan, files: plan.files ?? known, includedIds };
  } catch (error) {
    if (!hasCode(error, "CAPABILITY_UNAVAILABLE", "EVIDENCE_UNAVAILABLE")) throw error;
    const { plan } = await desktopAPI.prepareRewind({ sessionId, target, mode: "conversation" });
    return { order, plan, files: [], filesRefusal: failureText(error) };
  }
}

const concernsOthers = ({ unrecordedTurns, childrenWithFiles, runningChildren }: RewindPlan) =>
  Boolean(unrecordedTurns || childrenWithFiles || runningChildren);

/** Who sends the last prompt again, and loses nothing but its answer, is not asked. */
const needsConfirmation = ({ order, plan }: Rewinding) =>
  order.intent === "rewind" ||
  plan.prompts.length > 1 ||
  plan.files?.length !== 0 ||
  changesGit(plan) ||
  concernsOthers(plan) ||
  Boolean(plan.runningCommands?.length || plan.leftOutside?.length);

/** To look through many files takes a while. Whoever writes on by then is not asked in the middle of the sentence. */
function askWhenThere(sessionId: string, place: NotedPlace, ask: () => void): void {
  if (isStillAt(place)) return ask();
  toast.info("可以回退了", {
    id: `rewind:${sessionId}`,
    description: "先看看会改变什么，再决定。",
    duration: Infinity,
    action: { label: "查看", onClick: ask },
  });
}

export function startRewind(store: Store, sessionId: string, order: RewindOrder): Promise<void> {
  const place = notePlace();
  return alone(store, sessionId, async () => {
    try {
      const rewinding = await prepare(sessionId, order, order.mode ?? "both");
      if (needsConfirmation(rewinding))
        askWhenThere(sessionId, place, () => store.set(rewindStateOf(sessionId).dialog, rewinding));
      else await execute(store, sessionId, rewinding).then(() => isStillAt(place) && focusHome());
    } catch (error) {
      toast.error("无法回退", { description: failureText(error) });
    }
  });
}

/** Shows that the open dialog is at work, and then what has come of it. It goes when there is nothing more to say. */
function inDialog(
  store: Store,
  sessionId: string,
  work: Rewinding["work"],
  step: (shown: Rewinding) => Promise<Rewinding | null>,
): Promise<void> {
  const { dialog } = rewindStateOf(sessionId);
  return alone(store, sessionId, async () => {
    const shown = store.get(dialog);
    if (!shown || shown.result) return;
    store.set(dialog, { ...shown, work, error: undefined });
    store.set(dialog, await step(shown).catch((error: unknown) => ({ ...shown, error: failureText(error) })));
  });
}

export const chooseMode = (store: Store, sessionId: string, mode: RewindMode) =>
  inDialog(store, sessionId, "checking", (shown) => prepare(sessionId, shown.order, mode, shown));

export function includeFiles(store: Store, sessionId: string, includedIds: ReadonlySet<string>): void {
  store.set(rewindStateOf(sessionId).dialog, (shown) => shown && { ...shown, includedIds });
}

/** With the host's plan for what has been ticked. Files depend on each other, so it may not be what was shown. */
async function planIncluded(sessionId: string, shown: Rewinding): Promise<Rewinding> {
  const expected = shownFilesOf(shown) ?? [];
  const { planId: previousPlanId, files = [], capability } = shown.plan;
  if (expected.every((item, place) => item === files[place])) return { ...shown, isRenewed: false };
  const includedItemIds = expected.filter(({ choice }) => choice?.isIncluded).map(({ itemId }) => itemId);
  const { plan } = await desktopAPI.refineRewind({ sessionId, previousPlanId, excludedItemIds: [], includedItemIds });
  const isAsShown =
    haveSameEffect(expected, plan.files ?? []) && plan.capability.supportsUndo === capability.supportsUndo;
  return { ...shown, plan, isRenewed: !isAsShown };
}

/** The line above the composer says that the conversation has gone back. Of files and children there is more to tell. */
const saysItAll = ({ plan, filesRefusal }: Rewinding, result: RewindResult) =>
  result.status === "committed" &&
  !(result.items?.length || result.openOperations?.length || result.stillRunning) &&
  !filesRefusal &&
  !concernsOthers(plan);

export const confirmRewind = (store: Store, sessionId: string) =>
  inDialog(store, sessionId, "rewinding", async (shown) => {
    try {
      const agreed = { ...(await planIncluded(sessionId, shown)), error: undefined };
      if (agreed.isRenewed) return agreed;
      const result = await execute(store, sessionId, agreed);
      return saysItAll(agreed, result) ? null : { ...agreed, result };
    } catch (error) {
      if (!hasCode(error, "CONFLICT", "PLAN_STALE", "CAPABILITY_UNAVAILABLE")) throw error;
      return { ...(await prepare(sessionId, shown.order, shown.plan.mode, shown)), isRenewed: true };
    }
  });

async function execute(store: Store, sessionId: string, { order, plan }: Rewinding) {
  const isSameCore = markCore(store);
  const result = await desktopAPI.executeRewind({ sessionId, planId: plan.planId, expectedRevision: plan.revision });
  if (!isSameCore()) return result;
  if (result.conversation) {
    store.set(rewindStateOf(sessionId).editedUuid, undefined);
    if (order.intent === "edit-resend" && order.target.kind === "before-turn")
      keepEditedMessage(sessionId, order.target.turnId);
    await showEnd(store, sessionId);
  }
  if (result.conversation && order.resend) {
    if (!(await submitAgentMessage(store, sessionId, order.resend))) returnToComposer(store, sessionId, order.resend);
  }
  await readRecords(store, sessionId);
  return result;
}

/** The host has told of the changed past before its answer, so the history is being read anew; this waits for that. */
async function showEnd(store: Store, sessionId: string): Promise<void> {
  await refreshHistory(store, sessionId);
  store.set(requestFollowAtom, sessionId);
}

/** Fails to its caller. */
export function undoRewind(store: Store, sessionId: string, record: RewindRecoverySummary): Promise<void> {
  const place = notePlace();
  return alone(store, sessionId, async () => {
    try {
      const { recoveryId, revision } = record;
      const undone = await desktopAPI.undoRewind({ sessionId, recoveryId, expectedRevision: revision! });
      const { mode, changedFiles = [] } = undone;
      if (mode !== "files") await showEnd(store, sessionId);
      if (isStillAt(place)) focusHome();
      const title = record.isCurrent ? "已撤销这次回退" : "文件已经找回";
      if (changedFiles.length === 0) toast.success(title);
      else {
        const description = `${filesInWords(changedFiles)}在回退之后又改过，没有还原，保持现在的样子。`;
        toast.warning(`${title}，但有 ${changedFiles.length} 个文件除外`, { description });
      }
    } finally {
      void readRecords(store, sessionId);
    }
  });
}

export async function readRecords(store: Store, sessionId: string): Promise<void> {
  try {
    store.set(rewindStateOf(sessionId).records, await desktopAPI.listRewindRecoveries(sessionId));
  } catch (error) {
    console.warn("[AgentView] 读取回退记录失败:", error);
  }
}
