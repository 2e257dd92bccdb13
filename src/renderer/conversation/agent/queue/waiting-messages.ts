/** What waits for the end of a session's turn, as the host tells it. The host keeps and sends it. */
import type { WaitingMessages } from "@riziro/shared/waiting-messages";
import { atom, type PrimitiveAtom } from "jotai";
import { takeEarlierFiles } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import type { Store } from "../../../state";
import { readEarlierDrafts } from "../../../state/drafts/earlier-drafts";

/**
 * The shared start value of each session's atom. It counts as resting, so nothing claims that
 * messages go out by themselves before the host has said so.
 */
const nothing: WaitingMessages = { messages: [], leaving: [], isResting: true };
const atoms = new Map<string, PrimitiveAtom<WaitingMessages>>();

/** Empty until `readWaiting` has been called. */
export function waitingAtomOf(sessionId: string) {
  if (!atoms.has(sessionId)) atoms.set(sessionId, atom(nothing));
  return atoms.get(sessionId)!;
}

/**
 * Shared by all sessions: the two calls behind it are made once, and each read of a queue waits
 * for them.
 */
let takeover: Promise<unknown> | undefined;

/**
 * Returns at once and fills the atom later. A failed read is logged and leaves the atom's value as
 * it was.
 */
export function readWaiting(store: Store, sessionId: string): void {
  takeover ??= Promise.all([readEarlierDrafts("waiting-messages"), takeEarlierFiles()]);
  takeover
    .then(() => desktopAPI.readWaitingMessages(sessionId))
    .then(
      (waiting) => store.set(waitingAtomOf(sessionId), waiting),
      (error: unknown) => console.error("[消息队列] 读取失败:", error),
    );
}

/** Returns the end of it. */
export function followWaiting(store: Store): () => void {
  // What was told meanwhile is lost.
  const onLine = ({ detail }: WindowEventMap["riziro:line"]) => {
    // The keys of the map are the sessions that have been asked for so far, so each of them is
    // read afresh.
    if (detail.connected && !detail.isComplete) for (const sessionId of atoms.keys()) readWaiting(store, sessionId);
  };
  window.addEventListener("riziro:line", onLine);
  const releases = [
    () => window.removeEventListener("riziro:line", onLine),
    desktopAPI.onWaitingMessagesChanged((sessionId, waiting) => store.set(waitingAtomOf(sessionId), waiting)),
    desktopAPI.onWaitingMessageRefused((description) => toast.error("排队的消息没有发出，仍在队列里", { description })),
  ];
  return () => releases.forEach((release) => release());
}

export function forgetWaiting(sessionId: string): Promise<void> {
  // The next waitingAtomOf for this session makes a new atom with the start value; whoever still
  // holds the old one gets no more changes.
  atoms.delete(sessionId);
  return desktopAPI.forgetDrafts("waiting-messages", [sessionId]);
}
