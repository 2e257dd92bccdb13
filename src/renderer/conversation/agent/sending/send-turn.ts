import { messageOfDraft } from "@riziro/shared/quotes";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import { isCompaction, mentionsOf, reasonOf, type AgentMessage } from "@riziro/shared/waiting-messages";
import { comesTrue } from "../../../lib/comes-true";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import type { Store } from "../../../state";
import { agentStateOf, appendOptimistic, beginRun, expectRun, type AgentStreamingState } from "../../../state/agents";
import { areChannelsReadAtom } from "../../../state/channels/channel-list";
import { isLocalThereAtom } from "../../../state/core-target/core-target-atoms";
import { recordSentUserMessage } from "../../../timeline";
import { bindingAtomOf } from "../binding";
import { buildMessageText, releaseFiles } from "./agent-message";
import { usableBinding } from "./bind-model";

export const refusalText = (error: unknown, fallback?: string) => reasonOf(failureText(error, fallback));

/** Shows a message as sent before the agent has it, and a turn as running where none was. Returns the way to take it back. */
export function showSent(store: Store, sessionId: string, message: AgentMessage, startedAt: number): () => void {
  const { isBusy, stream } = agentStateOf(sessionId);
  const sent = { uuid: message.id, text: message.shownText ?? messageOfDraft(message.text), startedAt };
  recordSentUserMessage(message.id);
  if (store.get(isBusy) && !isListening(store.get(stream))) return appendOptimistic(store, sessionId, sent);
  const { modelId: model } = store.get(bindingAtomOf(sessionId));
  return beginRun(store, sessionId, { ...sent, model, isCompaction: isCompaction(message) });
}

/** Begins a turn. It shows as running at once; when this fails the host has nothing of it, and neither has the screen. */
export async function sendTurn(store: Store, sessionId: string, message: AgentMessage): Promise<void> {
  if (!store.get(bindingAtomOf(sessionId)).status) await comesTrue(store, areChannelsReadAtom);
  usableBinding(store, sessionId);
  const startedAt = Date.now();
  const departure = { sessionId, stop: new AbortController() };
  const { signal } = departure.stop;
  const undo = showSent(store, sessionId, message, startedAt);
  const cease = expectRun(sessionId);
  departures.add(departure);
  try {
    // At the first wait the page is drawn. A plain text leaves before that, and the host works meanwhile.
    const userMessage =
      message.attachments.length === 0
        ? messageOfDraft(message.text)
        : await unlessStopped(signal, buildMessageText(store, sessionId, message));
    if (!store.get(isLocalThereAtom)) await unlessStopped(signal, comesTrue(store, isLocalThereAtom));
    // Another one may have been chosen meanwhile.
    const { runtime, channelId, modelId } = usableBinding(store, sessionId);
    const { workspaceId, agentRuntime } = store.get(agentStateOf(sessionId).record) ?? {};
    // A session that was made before there was a channel may have the other engine.
    if (normalizeAgentRuntime(agentRuntime) !== runtime)
      await unlessStopped(signal, desktopAPI.composer.agent.updateRuntime(sessionId, runtime));
    departures.delete(departure);
    await desktopAPI.sendAgentMessage({
      sessionId,
      userMessage,
      rawUserMessage: message.shownText,
      channelId,
      modelId,
      workspaceId: workspaceId ?? undefined,
      agentRuntime: runtime,
      startedAt,
      uuid: message.id,
      additionalDirectories: message.additionalDirectories,
      ...mentionsOf(message),
    });
  } catch (error) {
    undo();
    throw error;
  } finally {
    departures.delete(departure);
    cease();
  }
  releaseFiles(message);
}

/** Messages that show as sent, and of which the host has heard nothing yet. */
const departures = new Set<{ sessionId: string; stop: AbortController }>();

/** Stops what is on its way from here. Answers whether anything was. */
export function callBack(sessionId: string): boolean {
  const called = [...departures].filter((departure) => departure.sessionId === sessionId);
  for (const { stop } of called) stop.abort(new Error("已停止"));
  return called.length > 0;
}

const unlessStopped = <Answer>(signal: AbortSignal, work: Promise<Answer>): Promise<Answer> =>
  Promise.race([
    work,
    new Promise<never>((_, reject) => signal.addEventListener("abort", () => reject(signal.reason as Error))),
  ]);

/** An agent that has answered, and only waits for its background tasks, begins a new turn beside them. */
export const isListening = ({ backgroundWaiting, stopping }: AgentStreamingState) => backgroundWaiting && !stopping;

/** Gives a message to the turn that is running, which breaks off its step to read it; without one it begins a turn. */
export async function sendAtOnce(store: Store, sessionId: string, message: AgentMessage): Promise<void> {
  const { isBusy, stream } = agentStateOf(sessionId);
  if (!store.get(isBusy) || isListening(store.get(stream))) return sendTurn(store, sessionId, message);
  await desktopAPI.addWaitingMessage(sessionId, message);
  try {
    await desktopAPI.sendWaitingMessageNow(sessionId, message.id);
  } catch (error) {
    // Whoever has written the message still has it before them.
    if (await desktopAPI.takeWaitingMessage(sessionId, message.id)) throw error;
  }
}
