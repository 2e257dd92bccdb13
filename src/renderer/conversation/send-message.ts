/*
 * Starts a turn: puts an empty reply in place at once, sets the follow request, then hands the
 * message to the host. The answer's text arrives separately through the stream events, matched by
 * the run id.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import type { createStore } from "jotai";
import { toast } from "sonner";
import { desktopAPI } from "../lib/desktop-api";
import { requestFollowAtom } from "../timeline";
import { beginReply, replyAtomOf } from "./live-replies";
import type { ModelChoice } from "./model-choice";

interface Outgoing {
  conversationId: string;
  /** What the user has written; or, to ask it again, a question that is stored already. */
  text?: string;
  /**
   * Its content is sent if no text is given, and its id tells the host which stored message is
   * meant.
   */
  question?: ConversationMessage;
}

/** Answers whether the host has taken the message. */
export async function sendMessage(
  store: ReturnType<typeof createStore>,
  { channelId, modelId }: ModelChoice,
  { conversationId, text, question }: Outgoing,
): Promise<boolean> {
  const runId = crypto.randomUUID();
  beginReply(store, conversationId, runId, modelId);
  store.set(requestFollowAtom, conversationId);
  try {
    await desktopAPI.sendMessage({
      conversationId,
      runId,
      userMessage: text ?? question?.content ?? "",
      messageHistory: [],
      channelId,
      modelId,
      ...(question && { pendingUserMessageId: question.id }),
    });
    return true;
  } catch (error) {
    // Takes the empty reply away again; chunks that arrive while it is null are dropped.
    store.set(replyAtomOf(conversationId), null);
    toast.error("消息没有发送", { description: error instanceof Error ? error.message : String(error) });
    return false;
  }
}
