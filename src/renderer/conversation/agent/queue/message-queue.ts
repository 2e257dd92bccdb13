/**
 * The messages that wait for a session's turn to end. The host keeps them, so that they outlast tab and page, and only one
 * window can take a message out.
 */
import { afterTurn, type AgentMessage, type WaitingMessages } from "@riziro/shared/waiting-messages";
import { atom, type PrimitiveAtom } from "jotai";
import type { Store } from "../../../state";
import { openKeptDrafts } from "../../../state/drafts/kept-drafts";

export type Placement = "before" | "after";

const kept = openKeptDrafts<WaitingMessages>("waiting-messages", "排队的消息");
const emptyQueue: WaitingMessages = { messages: [] };
const atoms = new Map<string, PrimitiveAtom<readonly AgentMessage[]>>();

/** Empty until `readQueue` has been called. */
export function queueAtomOf(sessionId: string) {
  if (!atoms.has(sessionId)) atoms.set(sessionId, atom(emptyQueue.messages));
  return atoms.get(sessionId)!;
}

export function readQueue(store: Store, sessionId: string): void {
  kept.read(sessionId).then(
    (queue = emptyQueue) => store.set(queueAtomOf(sessionId), queue.messages),
    (error: unknown) => console.error("[消息队列] 读取失败:", error),
  );
}

/** Shows what other windows do to queues; returns the end of it. */
export const followQueues = (store: Store): (() => void) =>
  kept.follow((changes) => {
    for (const [sessionId, queue] of changes) store.set(queueAtomOf(sessionId), (queue ?? emptyQueue).messages);
  });

type Edit = (queue: WaitingMessages) => Partial<WaitingMessages> | undefined;

async function change(store: Store, sessionId: string, edit: Edit): Promise<void> {
  await takeOut(store, sessionId, edit);
}

/** Answers the message that the edit has taken out. */
async function takeOut(store: Store, sessionId: string, edit: Edit): Promise<AgentMessage | undefined> {
  for (;;) {
    const before = await kept.read(sessionId);
    const queue = before ?? emptyQueue;
    const edited = edit(queue);
    if (!edited) return undefined;
    const after = { ...queue, ...edited, changeId: crypto.randomUUID() };
    if (!(await kept.exchange(sessionId, before, after))) continue;
    store.set(queueAtomOf(sessionId), after.messages);
    return queue.messages.find((message) => !after.messages.includes(message));
  }
}

export const enqueue = (store: Store, sessionId: string, message: AgentMessage) =>
  change(store, sessionId, ({ messages }) => ({ messages: [...messages, message] }));

export const putFirst = (store: Store, sessionId: string, message: AgentMessage) =>
  change(store, sessionId, ({ messages }) => ({ messages: [message, ...messages] }));

/** Undefined when it has been taken already. */
export const takeMessage = (store: Store, sessionId: string, id: string) =>
  takeOut(store, sessionId, ({ messages }) => ({ messages: messages.filter((message) => message.id !== id) }));

/** The first message, once for each turn that ends. */
export const takeNext = (store: Store, sessionId: string, endedTurn: string) =>
  takeOut(store, sessionId, (queue) => afterTurn(queue, endedTurn));

export const moveMessage = (store: Store, sessionId: string, movedId: string, targetId: string, placement: Placement) =>
  change(store, sessionId, ({ messages }) => {
    const moved = messages.find(({ id }) => id === movedId);
    const others = messages.filter((message) => message !== moved);
    const place = others.findIndex(({ id }) => id === targetId);
    return moved && place >= 0
      ? { messages: others.toSpliced(place + Number(placement === "after"), 0, moved) }
      : undefined;
  });

export function forgetQueue(sessionId: string): Promise<void> {
  atoms.delete(sessionId);
  return kept.forget([sessionId]);
}
