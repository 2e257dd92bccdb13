/*
 * Connects a session's waiting messages with the list that shows them. The state comes from the
 * host into the session's atom, and the actions go to the host through desktopAPI without changing
 * that atom here, so the list follows what the host reports back.
 */
import { useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { agentStateOf } from "../../../state/agents";
import { requestFollowAtom } from "../../../timeline";
import { returnToComposer, takeBackFiles } from "../sending/agent-message";
import { QueuedMessageList } from "./queued-message-list";
import { useLeavingMessages } from "./use-leaving-messages";
import { readWaiting, waitingAtomOf } from "./waiting-messages";

interface SessionQueueProps {
  sessionId: string;
  canSend: boolean;
  /** The button that had the focus goes with its message. */
  onTaken(): void;
}

export function SessionQueue({ sessionId, canSend, onTaken }: SessionQueueProps) {
  const store = useStore();
  const state = agentStateOf(sessionId);
  const waiting = useAtomValue(waitingAtomOf(sessionId));
  const requests = useAtomValue(state.requests);
  const { stopping = false, compactInFlight } = useAtomValue(state.stream);
  useEffect(() => readWaiting(store, sessionId), [store, sessionId]);
  // Gets the unfiltered state, because it looks up each leaving message among the messages.
  useLeavingMessages(sessionId, waiting);

  const take = useAction("队列没能保存", async (id: string, isRecalled: boolean) => {
    onTaken();
    // The host gives the message up first; only then do its words or files go back, so a failed
    // call leaves the composer as it was. If the host returns no message, nothing is given back.
    const message = await desktopAPI.takeWaitingMessage(sessionId, id);
    if (message && isRecalled) returnToComposer(store, sessionId, message);
    else if (message) takeBackFiles(sessionId, message);
  });
  const move = useAction("队列没能保存", desktopAPI.moveWaitingMessage);
  const sendNow = useAction("排队的消息没有发出，仍在队列里", (id: string) => {
    onTaken();
    store.set(requestFollowAtom, sessionId);
    return desktopAPI.sendWaitingMessageNow(sessionId, id);
  });
  const goOn = useAction("排队的消息没有发出，仍在队列里", () => {
    onTaken();
    store.set(requestFollowAtom, sessionId);
    return desktopAPI.letWaitingMessagesGoOn(sessionId);
  });

  // A leaving message already shows in the conversation and would otherwise stand in both places:
  // with messages a and b, and a leaving, the list has only b.
  return (
    <QueuedMessageList
      items={waiting.messages.filter(({ id }) => !waiting.leaving.some((each) => each.id === id))}
      canSendNow={canSend && !stopping && !compactInFlight}
      isAsking={requests.length > 0}
      paused={waiting.isResting}
      onResume={goOn.run}
      onSendNow={sendNow.run}
      onRecall={(id) => take.run(id, true)}
      onRemove={(id) => take.run(id, false)}
      onMove={(...moved) => move.run(sessionId, ...moved)}
    />
  );
}
