import { useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import { useAction } from "../../../lib/use-action";
import { agentStateOf, hasRequests } from "../../../state/agents";
import { requestFollowAtom } from "../../../timeline";
import { takeBackFiles } from "../sending/agent-message";
import { returnToComposer } from "../sending/send-draft";
import { moveMessage, queueAtomOf, readQueue, takeMessage, type Placement } from "./message-queue";
import { QueuedMessageList } from "./queued-message-list";
import { advancingSessionsAtom, sendQueuedNow } from "./send-queued";

interface SessionQueueProps {
  sessionId: string;
  canSend: boolean;
  /** The button that had the focus goes with its message. */
  onTaken(): void;
}

export function SessionQueue({ sessionId, canSend, onTaken }: SessionQueueProps) {
  const store = useStore();
  const state = agentStateOf(sessionId);
  const items = useAtomValue(queueAtomOf(sessionId));
  const isBusy = useAtomValue(state.isBusy);
  const requests = useAtomValue(state.requests);
  const { stopping = false, compactInFlight } = useAtomValue(state.stream);
  const isAdvancing = useAtomValue(advancingSessionsAtom).includes(sessionId);
  useEffect(() => readQueue(store, sessionId), [store, sessionId]);

  const take = useAction("队列没能保存", async (id: string, isRecalled: boolean) => {
    onTaken();
    const message = await takeMessage(store, sessionId, id);
    if (message && isRecalled) returnToComposer(store, sessionId, message);
    else if (message) takeBackFiles(sessionId, message);
  });
  const move = useAction("队列没能保存", (movedId: string, targetId: string, placement: Placement) =>
    moveMessage(store, sessionId, movedId, targetId, placement),
  );
  const sendNow = useAction("消息没有发出", (id: string) => {
    onTaken();
    store.set(requestFollowAtom, sessionId);
    return sendQueuedNow(store, sessionId, id);
  });

  return (
    <QueuedMessageList
      items={items}
      canSendNow={canSend && !stopping && !compactInFlight}
      isAsking={hasRequests(requests)}
      paused={!isAdvancing && (stopping || !isBusy)}
      onResume={() => !isBusy && sendNow.run(items[0]!.id)}
      onSendNow={sendNow.run}
      onRecall={(id) => take.run(id, true)}
      onRemove={(id) => take.run(id, false)}
      onMove={move.run}
    />
  );
}
