import { MAYBE_SENT } from "@riziro/shared/core";
import { draftOfMessage } from "@riziro/shared/quotes";
import type { AgentMessage } from "@riziro/shared/waiting-messages";
import { attachmentsIn, entryOf } from "../../../attachments";
import { sayAloud } from "../../../lib/say-aloud";
import { toast } from "../../../lib/toast";
import type { Store } from "../../../state";
import { agentDraftsAtom, agentStateOf, projectDoubtsAtom } from "../../../state/agents";
import { requestFollowAtom } from "../../../timeline";
import { draftAtomOf, putBack } from "../../composer/draft";
import { isGoalCommand, runGoalCommand } from "../goal/goal-command";
import { enqueue } from "../queue/message-queue";
import { sendAfterStop } from "../queue/send-queued";
import { agentTrayOf, newMessage } from "./agent-message";
import { isCompaction, isListening, refusalText, sendTurn, stoppedSessions } from "./send-turn";

/** Sends the text with the draft's files, or queues both behind a running turn. What fails returns to the composer. */
export async function sendDraft(store: Store, sessionId: string, text: string): Promise<void> {
  const tray = agentTrayOf(sessionId);
  // Mostly nothing is waited for, and the message shows in the frame of the key press.
  const arrival = tray.arrival();
  if (arrival && !(await arrival)) return returnToComposer(store, sessionId, newMessage(text));

  const taken = tray.entries().filter(({ attachment }) => attachment);
  if (!text && taken.length === 0) return;
  tray.update((entries) => entries.filter((entry) => !taken.includes(entry)));
  const message = newMessage(text, attachmentsIn(taken));
  if (!(await submitAgentMessage(store, sessionId, message))) returnToComposer(store, sessionId, message);
}

/** Answers whether the host or the queue has it. A failure is told, not thrown. */
export async function submitAgentMessage(store: Store, sessionId: string, message: AgentMessage): Promise<boolean> {
  store.set(requestFollowAtom, sessionId);
  if (isGoalCommand(message)) return runGoalCommand(store, sessionId, message);
  try {
    const { isBusy, stream } = agentStateOf(sessionId);
    // Also behind a turn that somebody else has begun since the stop.
    const { stopping } = store.get(stream);
    if (!stopping) stoppedSessions.delete(sessionId);
    const isFree = !store.get(isBusy) || isListening(store.get(stream));
    await (isFree ? sendTurn : stopping ? sendAfterStop : enqueue)(store, sessionId, message);
    if (!isFree) sayAloud("已排队，本轮结束后自动发送");
    return true;
  } catch (error) {
    console.error("[AgentView] 发送消息失败:", error);
    store.set(projectDoubtsAtom, (count) => count + 1);
    const reason = refusalText(error);
    if (reason === MAYBE_SENT) toast.error(reason, { description: "请回到该内核核对后再决定是否重发" });
    else if (!isCompaction(message)) toast.error("消息没有发出", { description: reason });
    else toast.error("上下文压缩未启动", { description: refusalText(error, "请稍后重试，或先停止当前运行再压缩。") });
    return false;
  }
}

export function returnToComposer(store: Store, sessionId: string, { text, attachments }: AgentMessage): void {
  putBack(store, draftAtomOf(agentDraftsAtom, sessionId), draftOfMessage(text));
  agentTrayOf(sessionId).update((entries) => [...attachments.map(entryOf), ...entries]);
}
