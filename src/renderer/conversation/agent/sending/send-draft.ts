import { MAYBE_SENT } from "@riziro/shared/core";
import { isBusyRefusal, isCompaction, type AgentMessage } from "@riziro/shared/waiting-messages";
import { attachmentsIn } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import { sayAloud } from "../../../lib/say-aloud";
import { toast } from "../../../lib/toast";
import { whileWaiting } from "../../../lib/while-waiting";
import type { Store } from "../../../state";
import { agentStateOf, noteAsking, projectDoubtsAtom } from "../../../state/agents";
import { requestFollowAtom } from "../../../timeline";
import { isGoalCommand, isGoalSubcommand, runGoalCommand } from "../goal/goal-command";
import { whileFilesArrive, whileHeldHere } from "../../composer/held-here";
import { agentTrayOf, newMessage, returnToComposer } from "./agent-message";
import { isListening, refusalText, sendTurn } from "./send-turn";
import { whileLeaving } from "./sent-messages";

const OTHERS_FIRST = "上一条消息还在发送，随后发送这一条";

/** What waits until its files are attached. The oldest first, and all of it is younger than what stands in a line. */
const attaching = new Set<{ sessionId: string; words: AgentMessage }>();

/** No agent reads the files that wait beside such words: they stay there for the message that they belong to. */
const isCommandWithoutFiles = (words: AgentMessage) => isGoalSubcommand(words) || isCompaction(words);

/** Answers whether the message has gone. */
export type Way = (store: Store, sessionId: string, message: AgentMessage) => Promise<boolean>;

/**
 * Sends the text with the draft's files, or queues both behind a running turn, unless they go another way. What fails returns
 * to the composer.
 */
export async function sendDraft(
  store: Store,
  sessionId: string,
  text: string,
  way: Way = submitAgentMessage,
): Promise<void> {
  const command = newMessage(text);
  if (isCommandWithoutFiles(command)) return submitOrReturn(store, sessionId, command);

  const tray = agentTrayOf(sessionId);
  // Mostly nothing is waited for, and the message shows in the frame of the key press.
  const arrival = tray.arrival();
  if (arrival) {
    const one = { sessionId, words: newMessage(text) };
    const giveBack = () => returnToComposer(store, sessionId, one.words);
    attaching.add(one);
    const hasArrived = await whileLeaving(sessionId, one.words, () => whileFilesArrive(one.words, giveBack, arrival));
    if (hasArrived === false) returnAttaching(store, sessionId);
    attaching.delete(one);
    if (!hasArrived) return;
  }

  const taken = tray.entries().filter(({ attachment }) => attachment);
  if (!text && taken.length === 0) return;
  tray.update((entries) => entries.filter((entry) => !taken.includes(entry)));
  await submitOrReturn(store, sessionId, newMessage(text, attachmentsIn(taken)), way);
}

async function submitOrReturn(
  store: Store,
  sessionId: string,
  message: AgentMessage,
  way: Way = submitAgentMessage,
): Promise<void> {
  const hasGone = await whileLeaving(sessionId, message, () => way(store, sessionId, message));
  if (!hasGone) returnToComposer(store, sessionId, message);
}

function returnAttaching(store: Store, sessionId: string): void {
  // Each returns in front of those that are there already.
  for (const one of [...attaching].reverse())
    if (one.sessionId === sessionId) returnToComposer(store, sessionId, one.words);
}

/** By session, messages whose files are on their way to it, and those that were written after them. The oldest first. */
const lines = new Map<string, Map<AgentMessage, Promise<boolean>>>();

/**
 * Answers whether the host or the queue has it. A failure is told, not thrown. What may build upon a message with files waits
 * until that is there, and returns to the composer with it.
 */
export const submitAgentMessage: Way = (store, sessionId, message) =>
  whileLeaving(sessionId, message, () => submitInLine(store, sessionId, message));

async function submitInLine(store: Store, sessionId: string, message: AgentMessage): Promise<boolean> {
  noteAsking(sessionId);
  store.set(requestFollowAtom, sessionId);
  const line = lines.get(sessionId) ?? new Map<AgentMessage, Promise<boolean>>();
  const isQuick = line.size === 0 && message.attachments.length === 0;
  if (isQuick || isGoalSubcommand(message)) return submit(store, sessionId, message);

  const before = [...line.values()].at(-1);
  const departure = before ? submitAfter(before, store, sessionId, message) : submit(store, sessionId, message);
  lines.set(sessionId, line.set(message, departure));
  const hasGone = await departure;
  // One that has been returned has left the line, and what stands there now was written later.
  if (!line.has(message)) return hasGone;
  if (!hasGone) returnFollowers(store, sessionId);
  line.delete(message);
  if (line.size === 0) lines.delete(sessionId);
  return hasGone;
}

/** What waits in this page behind the message that is being sent is in the composer again. */
export function returnFollowers(store: Store, sessionId: string): void {
  returnAttaching(store, sessionId);
  const line = lines.get(sessionId);
  for (const follower of [...(line?.keys() ?? [])].slice(1).reverse()) {
    line?.delete(follower);
    returnToComposer(store, sessionId, follower);
  }
}

async function submitAfter(
  before: Promise<boolean>,
  store: Store,
  sessionId: string,
  message: AgentMessage,
): Promise<boolean> {
  const giveBack = () => returnToComposer(store, sessionId, message);
  const isNext = await whileWaiting(OTHERS_FIRST, whileHeldHere(message, giveBack, before));
  return isNext === true && submit(store, sessionId, message);
}

async function submit(store: Store, sessionId: string, message: AgentMessage): Promise<boolean> {
  if (isGoalCommand(message)) return runGoalCommand(store, sessionId, message);
  try {
    const { isBusy, stream } = agentStateOf(sessionId);
    const isFree = !store.get(isBusy) || isListening(store.get(stream));
    if (isFree && (await beginsTurn(store, sessionId, message))) return true;
    await desktopAPI.addWaitingMessage(sessionId, message);
    sayAloud("已排队，本轮结束后自动发送");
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

/** False when somebody else was quicker, such as the next round of a goal. */
async function beginsTurn(store: Store, sessionId: string, message: AgentMessage): Promise<boolean> {
  try {
    await sendTurn(store, sessionId, message);
    return true;
  } catch (error) {
    if (!isBusyRefusal(error)) throw error;
    return false;
  }
}
