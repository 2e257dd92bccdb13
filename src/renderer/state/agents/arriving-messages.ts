import { textsIn } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/messages";
import type { Store } from "../core-target/core-target-atoms";
import { withOldResultsAbridged } from "./abridged-results";
import { isShownMessage, stableMessageId, withLiveMessages } from "./message-lists";
import { agentStateOf } from "./session-state";
import { agentStreamReducer } from "./stream-state";

/** A timer and not an animation frame, of which a window in the background gets none. */
const frameMs = 16;

/** Messages that are still growing come by the hundred each second. Those of all sessions are drawn once in a frame. */
export function createArrivingMessages(store: Store) {
  const waiting = new Map<string, SDKMessage[]>();
  const growing = new Map<string, string>();
  let timer: number | undefined;

  function show(sessionId: string): void {
    const arrivals = waiting.get(sessionId);
    if (!arrivals) return;
    waiting.delete(sessionId);
    const { arrived, stream } = agentStateOf(sessionId);
    const messages = arrivals.filter(isShownMessage);
    if (messages.length > 0) store.set(arrived, (live) => withOldResultsAbridged(withLiveMessages(live, messages)));
    store.set(stream, (state) =>
      arrivals.reduce((before, message) => agentStreamReducer(before, { type: "message", message }), state),
    );
  }
  function showAll(): void {
    timer = undefined;
    [...waiting.keys()].forEach(show);
  }

  return {
    add(sessionId: string, message: SDKMessage, isReplayed: boolean): void {
      waiting.set(sessionId, [...(waiting.get(sessionId) ?? []), message]);
      const id = stableMessageId(message);
      // Somebody waits for the first word, and for the last.
      const isAwaited = message._partial ? growing.get(sessionId) !== id : hasWords(message);
      if (message._partial) growing.set(sessionId, id);
      if (isAwaited && !isReplayed) show(sessionId);
      else timer ??= window.setTimeout(showAll, frameMs);
    },
    /** Whatever follows a session's messages must not overtake them. */
    show,
    dispose: () => clearTimeout(timer),
  };
}

const hasWords = (message: SDKMessage) => message.type === "assistant" && textsIn(message.message.content).length > 0;
