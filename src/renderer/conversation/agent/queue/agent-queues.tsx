import type { AgentStreamEnvelope } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useEffect } from "react";
import { forgetDraftAttachments, forgetHeldFiles } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import { sendPending } from "../sending/send-pending";
import { forgetEditedMessages } from "../../../state/drafts/edited-messages";
import { followWaiting, forgetWaiting } from "./waiting-messages";

/** Shows nothing; while it is there the page knows what waits for agents and sends it, whether or not their sessions are shown. */
export function AgentQueues() {
  const store = useStore();
  useEffect(() => followWaiting(store), [store]);
  useEffect(() => sendPending(store), [store]);
  useEffect(() => desktopAPI.onAgentStreamEvent(cleanUp), []);
  return null;
}

function cleanUp({ payload }: AgentStreamEnvelope): void {
  if (payload.kind !== "session_projection" || payload.operation !== "delete") return;
  forgetDraftAttachments(payload.sessionId);
  forgetEditedMessages(payload.sessionId);
  Promise.all([forgetWaiting(payload.sessionId), forgetHeldFiles(payload.sessionId)]).catch((error: unknown) =>
    console.warn("[消息队列] 清理已删除的会话失败:", error),
  );
}
