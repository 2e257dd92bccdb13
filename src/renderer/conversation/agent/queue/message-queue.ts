/**
 * The messages that wait for a session's turn to end. They lie in the browser's database, where they outlast tab and
 * page, and where only one window can take a message out.
 */
import { createStore, del, get, update } from "idb-keyval";
import { atom, type PrimitiveAtom } from "jotai";
import type { Store } from "../../../state";
import type { AgentMessage } from "../sending/agent-message";

export type Placement = "before" | "after";

interface StoredQueue {
  messages: readonly AgentMessage[];
  /** The last turns whose ends have let a message go. Every window hears of an end, some late, and only one may act. */
  endedTurns?: readonly string[];
}

const turnsKept = 20;
const database = createStore("agent-queues", "queues");
const windows = new BroadcastChannel("agent-queues");
const emptyQueue: StoredQueue = { messages: [] };
const atoms = new Map<string, PrimitiveAtom<readonly AgentMessage[]>>();

/** Empty until `readQueue` has been called. */
export function queueAtomOf(sessionId: string) {
  if (!atoms.has(sessionId)) atoms.set(sessionId, atom(emptyQueue.messages));
  return atoms.get(sessionId)!;
}

export function readQueue(store: Store, sessionId: string): void {
  get<StoredQueue>(sessionId, database).then(
    (queue = emptyQueue) => store.set(queueAtomOf(sessionId), queue.messages),
    (error: unknown) => console.error("[消息队列] 读取失败:", error),
  );
}

/** Shows what other windows do to queues; returns the end of it. */
export function followQueues(store: Store): () => void {
  windows.onmessage = ({ data }: MessageEvent<string>) => readQueue(store, data);
  return () => (windows.onmessage = null);
}

async function change(store: Store, sessionId: string, edit: (queue: StoredQueue) => Partial<StoredQueue>) {
  let changed = emptyQueue;
  await update<StoredQueue>(sessionId, (queue = emptyQueue) => (changed = { ...queue, ...edit(queue) }), database);
  store.set(queueAtomOf(sessionId), changed.messages);
  windows.postMessage(sessionId);
}

export const enqueue = (store: Store, sessionId: string, message: AgentMessage) =>
  change(store, sessionId, ({ messages }) => ({ messages: [...messages, message] }));

export const putFirst = (store: Store, sessionId: string, message: AgentMessage) =>
  change(store, sessionId, ({ messages }) => ({ messages: [message, ...messages] }));

/** Undefined when it has been taken already. */
export async function takeMessage(store: Store, sessionId: string, id: string): Promise<AgentMessage | undefined> {
  let taken: AgentMessage | undefined;
  await change(store, sessionId, ({ messages }) => {
    taken = messages.find((message) => message.id === id);
    return { messages: messages.filter((message) => message !== taken) };
  });
  return taken;
}

/** The first message, once for each turn that ends. */
export async function takeNext(store: Store, sessionId: string, endedTurn: string): Promise<AgentMessage | undefined> {
  let taken: AgentMessage | undefined;
  await change(store, sessionId, ({ messages, endedTurns = [] }) => {
    // Another window may be putting a message in at this very moment, and then takes it out itself.
    if (messages.length === 0 || endedTurns.includes(endedTurn)) return {};
    taken = messages[0];
    return { messages: messages.slice(1), endedTurns: [...endedTurns, endedTurn].slice(-turnsKept) };
  });
  return taken;
}

export const moveMessage = (store: Store, sessionId: string, movedId: string, targetId: string, placement: Placement) =>
  change(store, sessionId, ({ messages }) => {
    const moved = messages.find(({ id }) => id === movedId);
    const others = messages.filter((message) => message !== moved);
    const place = others.findIndex(({ id }) => id === targetId);
    return moved && place >= 0 ? { messages: others.toSpliced(place + Number(placement === "after"), 0, moved) } : {};
  });

export function forgetQueue(sessionId: string): Promise<void> {
  atoms.delete(sessionId);
  return del(sessionId, database);
}
