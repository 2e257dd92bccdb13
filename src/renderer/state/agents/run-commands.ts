import type { PersonRequest, SDKUserMessage } from "@riziro/shared/messages";
import type { Store } from "../core-target/core-target-atoms";
import { forgetCommandOutputs } from "./command-outputs";
import { refreshHistory } from "./history";
import { withLiveMessages } from "./message-lists";
import { agentStateOf, noMessages, noRequests } from "./session-state";
import { settleAgentStreamingState } from "./stream-state";

/** A message as it goes to the host: `uuid` and `startedAt` are those of the request. */
interface SentMessage {
  uuid: string;
  text: string;
  startedAt: number;
}

/**
 * Shows a turn as running, with its message, before the host has heard of it. Call what it returns when the host
 * refuses: then both leave the screen again.
 */
export function beginRun(
  store: Store,
  sessionId: string,
  { model, isCompaction = false, ...message }: SentMessage & { model?: string | undefined; isCompaction?: boolean },
): () => void {
  const state = agentStateOf(sessionId);
  const { startedAt } = message;
  const before = store.get(state.stream);
  store.set(state.stream, {
    running: true,
    model,
    startedAt,
    isCompacting: isCompaction,
    compactInFlight: isCompaction,
  });
  store.set(state.streamError, null);
  const removeMessage = appendOptimistic(store, sessionId, message);
  return () => {
    removeMessage();
    store.set(state.stream, (now) => {
      if (now.startedAt !== startedAt) return now;
      return before.backgroundWaiting ? before : settleAgentStreamingState(now);
    });
  };
}

const expectations = new Set<{ sessionId: string }>();

/** A message is on its way, and its session's run shows although the host has none yet. Call what it returns at the end of that. */
export function expectRun(sessionId: string): () => void {
  const expectation = { sessionId };
  expectations.add(expectation);
  return () => void expectations.delete(expectation);
}

export const isRunExpected = (sessionId: string) => [...expectations].some((each) => each.sessionId === sessionId);

/** Shows a message that joins a running turn. Returns the way to take it back. */
export function appendOptimistic(store: Store, sessionId: string, { uuid, text, startedAt }: SentMessage): () => void {
  const { arrived } = agentStateOf(sessionId);
  const message: SDKUserMessage = {
    type: "user",
    uuid,
    message: { content: [{ type: "text", text }] },
    parent_tool_use_id: null,
    _createdAt: startedAt,
  };
  store.set(arrived, (live) => withLiveMessages(live, [message]));
  return () => store.set(arrived, (live) => live.filter((each) => each !== message));
}

export function markStopping(store: Store, sessionId: string): void {
  const { stream, isBusy } = agentStateOf(sessionId);
  if (store.get(isBusy)) store.set(stream, (state) => ({ ...state, stopping: true }));
}

export function endShownRun(store: Store, sessionId: string): void {
  const state = agentStateOf(sessionId);
  store.set(state.stream, settleAgentStreamingState);
  store.set(state.requests, noRequests);
  store.set(state.planMode, null);
  forgetCommandOutputs(store, sessionId);
}

/** The host has no run of the session any more: nothing runs or waits, and the log says what came of it. */
export function settleRun(store: Store, sessionId: string): void {
  const state = agentStateOf(sessionId);
  endShownRun(store, sessionId);
  store.set(state.isActive, false);
  if (store.get(state.history)) void refreshHistory(store, sessionId, store.get(state.arrived));
  else store.set(state.arrived, noMessages);
}

/** The host has taken the answer, or the request has ended otherwise. */
export function removeRequest(store: Store, sessionId: string, requestId: string): void {
  const isIt = (request: PersonRequest) => request.requestId === requestId;
  store.set(agentStateOf(sessionId).requests, (held) => (held.some(isIt) ? held.filter((each) => !isIt(each)) : held));
}
