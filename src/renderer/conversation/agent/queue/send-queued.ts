import type { AgentMessage } from "@riziro/shared/waiting-messages";
import { atom } from "jotai";
import { comesTrue } from "../../../lib/comes-true";
import { toast } from "../../../lib/toast";
import type { Store } from "../../../state";
import { agentStateOf } from "../../../state/agents";
import { goalAtomOf } from "../../../state/goals/goals";
import { isListening, refusalText, sendAtOnce, sendTurn } from "../sending/send-turn";
import { enqueue, putFirst, takeMessage, takeNext } from "./message-queue";

/** Sessions whose next message is on its way out of the queue: they may be idle or stopping, and are not paused. */
export const advancingSessionsAtom = atom<readonly string[]>([]);

export const sendNextQueued = (store: Store, sessionId: string, endedTurn: string): Promise<void> =>
  advance(store, sessionId, () => takeNext(store, sessionId, endedTurn));

/** A stop is for the turn that ends by it, and not for what the person sends meanwhile. */
export async function sendAfterStop(store: Store, sessionId: string, message: AgentMessage): Promise<void> {
  // Whatever follows it waits for its turn.
  if (store.get(advancingSessionsAtom).includes(sessionId)) return enqueue(store, sessionId, message);
  await putFirst(store, sessionId, message);
  void advance(store, sessionId, async () => {
    const { isBusy } = agentStateOf(sessionId);
    const isFree = atom((get) => !get(isBusy));
    while (!store.get(isFree)) await comesTrue(store, isFree);
    return takeMessage(store, sessionId, message.id);
  });
}

async function advance(store: Store, sessionId: string, take: () => Promise<AgentMessage | undefined>): Promise<void> {
  store.set(advancingSessionsAtom, (ids) => [...ids, sessionId]);
  await sendTaken(store, sessionId, take(), async (message) => {
    // The person may have been quicker.
    const { isBusy, stream } = agentStateOf(sessionId);
    if (store.get(isBusy) && !isListening(store.get(stream))) return putFirst(store, sessionId, message);
    await sendTurn(store, sessionId, message).catch((error: unknown) => {
      // So may the next round of a goal, and when that ends the message has its turn.
      if (store.get(goalAtomOf(sessionId))?.status !== "active") throw error;
      return putFirst(store, sessionId, message);
    });
  });
  store.set(advancingSessionsAtom, (ids) => ids.filter((id) => id !== sessionId));
}

export const sendQueuedNow = (store: Store, sessionId: string, id: string) =>
  sendTaken(store, sessionId, takeMessage(store, sessionId, id), (message) => sendAtOnce(store, sessionId, message));

/** A message that the host does not take is the first in the queue again. */
async function sendTaken(
  store: Store,
  sessionId: string,
  taking: Promise<AgentMessage | undefined>,
  send: (message: AgentMessage) => Promise<void>,
): Promise<void> {
  try {
    const message = await taking;
    if (!message) return;
    await send(message).catch(async (error: unknown) => {
      await putFirst(store, sessionId, message);
      throw error;
    });
  } catch (error) {
    toast.error("排队的消息没有发出，仍在队列里", { description: refusalText(error) });
  }
}
