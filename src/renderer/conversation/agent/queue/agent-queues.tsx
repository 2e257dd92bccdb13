import type { AgentStreamEnvelope } from "@riziro/shared/messages";
import { createTurnEnds } from "@riziro/shared/waiting-messages";
import { useStore } from "jotai";
import { useEffect } from "react";
import { forgetDraftAttachments, forgetHeldFiles } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import type { Store } from "../../../state";
import { stoppedSessions } from "../sending/send-turn";
import { followQueues, forgetQueue } from "./message-queue";
import { sendNextQueued } from "./send-queued";

/** Shows nothing; while it is there queued messages go out, whether or not their sessions are shown. */
export function AgentQueues() {
  const store = useStore();
  useEffect(() => followQueues(store), [store]);
  useEffect(() => desktopAPI.onAgentStreamEvent(createQueueListener(store)), [store]);
  return null;
}

function createQueueListener(store: Store) {
  const hear = createTurnEnds(stoppedSessions, (sessionId, turn) => void sendNextQueued(store, sessionId, turn));
  return ({ sessionId, payload }: AgentStreamEnvelope) => {
    hear(sessionId, payload);
    if (payload.kind !== "session_projection" || payload.operation !== "delete") return;
    forgetDraftAttachments(payload.sessionId);
    Promise.all([forgetQueue(payload.sessionId), forgetHeldFiles(payload.sessionId)]).catch((error: unknown) =>
      console.warn("[消息队列] 清理已删除的会话失败:", error),
    );
  };
}
