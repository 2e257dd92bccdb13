/** The replies that are being written, in every conversation of the window, whether it is shown or not. */
import type { ConversationMessage } from "@riziro/shared/messages";
import { atom, type createStore, type PrimitiveAtom } from "jotai";
import { desktopAPI } from "../lib/desktop-api";
import type { LiveReply } from "../timeline";

/**
 * The store is handed in by the caller, so these functions also work outside a component.
 */
type Store = ReturnType<typeof createStore>;

const replies = new Map<string, PrimitiveAtom<LiveReply | null>>();

/**
 * The same id yields the same atom each time, so writers and readers meet in it; the first request
 * makes one that holds null.
 */
export function replyAtomOf(conversationId: string): PrimitiveAtom<LiveReply | null> {
  let reply = replies.get(conversationId);
  if (!reply) replies.set(conversationId, (reply = atom<LiveReply | null>(null)));
  return reply;
}

export interface TurnEvent {
  conversationId: string;
  /** The question that has just been stored; absent when a reply has ended. */
  question?: ConversationMessage;
}

/** The last thing that changed what is stored. Views of that conversation read it again. */
export const storedTurnAtom = atom<TurnEvent | null>(null);

/**
 * Puts an empty reply in place of whatever the conversation had. From then on only changes that
 * carry this runId take effect.
 */
export function beginReply(store: Store, conversationId: string, runId: string, model: string): void {
  const startedAt = Date.now();
  const reply = { runId, model, startedAt, streaming: true, content: "", reasoning: "", toolActivities: [] };
  store.set(replyAtomOf(conversationId), reply);
}

/** What arrives between two frames is drawn together. */
const FRAME_MS = 16;

export function followReplies(store: Store): () => void {
  const waiting = new Map<string, ((reply: LiveReply) => LiveReply)[]>();
  let timer: number | undefined;

  // Applies the queued changes of each conversation in order, with one store write. Resetting the
  // timer lets the next change arm a new one; where the reply is null its changes are dropped.
  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    for (const [id, changes] of waiting) {
      store.set(replyAtomOf(id), (reply) => reply && changes.reduce((next, change) => change(next), reply));
    }
    waiting.clear();
  }
  function change(event: { conversationId: string; runId: string }, next: (reply: LiveReply) => LiveReply): void {
    const { conversationId, runId } = event;
    const changes = waiting.get(conversationId) ?? [];
    // The run is checked when the change is applied, not when it arrives, so text of a replaced
    // run leaves the new reply untouched.
    changes.push((reply) => (reply.runId === runId ? next(reply) : reply));
    waiting.set(conversationId, changes);
    // Only the first change after a flush starts the timer: with changes at 0, 5 and 12 ms, all
    // three are due together at 16 ms.
    timer ??= window.setTimeout(flush, FRAME_MS);
  }
  function end({ conversationId, runId }: { conversationId: string; runId: string }): void {
    // Whatever is still queued goes in first, so the reply holds that text before streaming turns
    // false.
    flush();
    const live = replyAtomOf(conversationId);
    if (store.get(live)?.runId === runId) store.set(live, (reply) => reply && { ...reply, streaming: false });
    // Announced even when another run has taken the reply's place. The new object makes the atom
    // change for the same conversation too.
    store.set(storedTurnAtom, { conversationId });
  }

  const releases = [
    desktopAPI.onStreamUser(({ conversationId, message }) =>
      store.set(storedTurnAtom, { conversationId, question: message }),
    ),
    desktopAPI.onStreamChunk((event) => change(event, (reply) => ({ ...reply, content: reply.content + event.delta }))),
    desktopAPI.onStreamReasoning((event) =>
      change(event, (reply) => ({ ...reply, reasoning: reply.reasoning + event.delta })),
    ),
    desktopAPI.onStreamToolActivity((event) =>
      change(event, (reply) => ({ ...reply, toolActivities: [...reply.toolActivities, event.activity] })),
    ),
    desktopAPI.onStreamComplete(end),
    desktopAPI.onStreamError(end),
  ];
  return () => {
    clearTimeout(timer);
    for (const release of releases) release();
  };
}
