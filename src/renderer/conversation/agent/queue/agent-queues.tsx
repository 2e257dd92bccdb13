import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentStreamEnvelope, RunCompletion } from "@riziro/shared/messages";
import { resolveMessageAuthorForDisplay } from "@riziro/shared/provenance";
import { useStore } from "jotai";
import { useEffect } from "react";
import { forgetDraftAttachments, forgetHeldFiles } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import type { Store } from "../../../state";
import { goalsAtom } from "../../../state/goals/goals";
import { stoppedSessions } from "../sending/send-turn";
import { followQueues, forgetQueue } from "./message-queue";
import { sendNextQueued } from "./send-queued";

/** Shows nothing; while it is there queued messages go out, whether or not their sessions are shown. */
export function AgentQueues() {
  const store = useStore();
  useEffect(() => followQueues(store), [store]);
  useEffect(() => desktopAPI.onAgentStreamEvent(createQueueListener(store)), [store]);
  useEffect(() => forgetStopsOfGoals(store), [store]);
  return null;
}

/** Whoever lets a goal go on has taken back the stop that had interrupted it. */
function forgetStopsOfGoals(store: Store): () => void {
  let before = store.get(goalsAtom);
  return store.sub(goalsAtom, () => {
    const goals = store.get(goalsAtom);
    for (const [sessionId, { status }] of goals) {
      if (status === "active" && before.get(sessionId)?.status !== "active") stoppedSessions.delete(sessionId);
    }
    before = goals;
  });
}

/** What follows a stop or a failure would build on work that was not done. */
const hasEndedWell = ({ stoppedByUser, outcomeStatus = "completed" }: RunCompletion) =>
  !stoppedByUser && outcomeStatus === "completed";

const isByPerson = ({ _provenance }: SDKMessage) => resolveMessageAuthorForDisplay(_provenance).type === "user";

/**
 * Only the end of a turn lets a message go, never idleness: so nothing runs by itself after a restart. To the person it
 * ends with the agent's answer, whatever goes on in the background.
 */
function createQueueListener(store: Store) {
  const endedTurns = new Map<string, string>();
  return ({ sessionId, payload }: AgentStreamEnvelope) => {
    const sendNext = (turn: string) => !stoppedSessions.has(sessionId) && void sendNextQueued(store, sessionId, turn);
    // The person may stop and go on elsewhere, such as on a phone.
    if (payload.kind === "run_complete" && payload.completion.stoppedByUser) stoppedSessions.add(sessionId);
    else if (payload.kind === "sdk_message" && isByPerson(payload.message)) stoppedSessions.delete(sessionId);

    if (payload.kind === "run_complete" && hasEndedWell(payload.completion)) {
      const { runId, startedAt, backgroundTasksPending } = payload.completion;
      const turn = runId ?? String(startedAt);
      if (backgroundTasksPending) sendNext(turn);
      else endedTurns.set(sessionId, turn);
    } else if (payload.kind === "riziro_event" && payload.event.type === "run_idle") {
      const turn = endedTurns.get(sessionId);
      endedTurns.delete(sessionId);
      if (turn) sendNext(turn);
    } else if (payload.kind === "session_projection" && payload.operation === "delete") {
      forgetDraftAttachments(payload.sessionId);
      Promise.all([forgetQueue(payload.sessionId), forgetHeldFiles(payload.sessionId)]).catch((error: unknown) =>
        console.warn("[消息队列] 清理已删除的会话失败:", error),
      );
    }
  };
}
