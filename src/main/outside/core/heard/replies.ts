/**
 * The replies that a Core's models are writing, as this desktop hears them. A Core says which ones are under way, and not what
 * stands in them by now: a page that comes to follow one gets here what was told so far, in step with what is told next.
 */
import type {
  ArgumentsOf,
  ChatSendRequest,
  ChatStreamDelta,
  ChatStreamToolActivity,
  ConversationMessage,
  PushName,
  ReplyInProgress,
} from "@riziro/shared/messages";

/** Who has asked is known before the Core names the run. */
type Heard = Omit<ReplyInProgress, "runId"> & { runId?: string };
type AskedHere = Pick<ChatSendRequest, "conversationId" | "runId" | "modelId" | "pendingUserMessageId">;

export interface CoreReplies {
  /** A window of this desktop has asked for it. Returns what to do when the Core refuses. */
  asked(request: AskedHere): () => void;
  hear<Name extends PushName>(name: Name, payload: ArgumentsOf<Name>[0]): void;
  /** These replies are under way, and no others. */
  restore(activeRuns: readonly { conversationId: string; runId: string }[]): void;
  inProgress(conversationId: string): ReplyInProgress | undefined;
  /** Too much was missed. */
  forget(): void;
}

/** All that one of them can say; which it is, its name tells. */
type Told = ChatStreamDelta & ChatStreamToolActivity & { message: ConversationMessage };

export function createCoreReplies(): CoreReplies {
  const replies = new Map<string, Heard>();
  const begin = (conversationId: string, known: Partial<Heard>): Heard => {
    const reply = { startedAt: Date.now(), content: "", reasoning: "", toolActivities: [], ...known };
    replies.set(conversationId, reply);
    return reply;
  };
  function replyOf(conversationId: string, runId: string): Heard {
    const reply = replies.get(conversationId);
    if (!reply || (reply.runId ?? runId) !== runId) return begin(conversationId, { runId });
    return Object.assign(reply, { runId });
  }

  return {
    asked({ conversationId, runId, modelId: model, pendingUserMessageId: questionId }) {
      const before = replies.get(conversationId);
      const reply = begin(conversationId, { runId, model, ...(questionId && { questionId }) });
      return () => {
        if (replies.get(conversationId) !== reply) return;
        if (before) replies.set(conversationId, before);
        else replies.delete(conversationId);
      };
    },
    hear(name, payload) {
      const { conversationId, runId, ...told } = payload as Told;
      switch (name) {
        case "chat:stream:user": {
          const questionId = told.message.id;
          const reply = replies.get(conversationId);
          if (reply && !reply.questionId) reply.questionId = questionId;
          else begin(conversationId, { questionId });
          return;
        }
        case "chat:stream:chunk":
          return void (replyOf(conversationId, runId).content += told.delta);
        case "chat:stream:reasoning":
          return void (replyOf(conversationId, runId).reasoning += told.delta);
        case "chat:stream:tool-activity":
          return void replyOf(conversationId, runId).toolActivities.push(told.activity);
        case "chat:stream:complete":
        case "chat:stream:error":
          if ((replies.get(conversationId)?.runId ?? runId) === runId) replies.delete(conversationId);
      }
    },
    restore(activeRuns) {
      const active = new Map(activeRuns.map(({ conversationId, runId }) => [conversationId, runId]));
      for (const conversationId of replies.keys()) if (!active.has(conversationId)) replies.delete(conversationId);
      for (const [conversationId, runId] of active) replyOf(conversationId, runId);
    },
    inProgress(conversationId) {
      const reply = replies.get(conversationId);
      return reply?.runId ? { ...reply, runId: reply.runId, toolActivities: [...reply.toolActivities] } : undefined;
    },
    forget: () => replies.clear(),
  };
}
