/**
 * The replies that a Core's models are writing, as this desktop hears them. A Core's answers and its news come on two lines: a
 * page that comes to follow a reply gets here what it was told so far, in step with what it is told next.
 */
import type {
  ArgumentsOf,
  ChatStreamDelta,
  ChatStreamToolActivity,
  ConversationMessage,
  PushName,
  RecentMessages,
  ReplyInProgress,
} from "@riziro/shared/messages";

type Heard = Pick<ReplyInProgress, "questionId" | "content" | "reasoning" | "toolActivities">;

export interface CoreReplies {
  hear<Name extends PushName>(name: Name, payload: ArgumentsOf<Name>[0]): void;
  /** Undefined when the reply has ended since the Core answered: it stands among the messages by now. */
  join(conversationId: string, page: RecentMessages): RecentMessages | undefined;
  /** Too much was missed. */
  forget(): void;
}

/** All that one of them can say; which it is, its name tells. */
type Told = ChatStreamDelta & ChatStreamToolActivity & { message: ConversationMessage };

export function createCoreReplies(): CoreReplies {
  const replies = new Map<string, Heard>();
  /** The last one of each conversation. */
  const ended = new Map<string, string>();

  return {
    hear(name, payload) {
      const { conversationId, ...told } = payload as Told;
      const reply = replies.get(conversationId);
      switch (name) {
        case "chat:stream:user": {
          const questionId = told.message.id;
          replies.set(conversationId, { questionId, content: "", reasoning: "", toolActivities: [] });
          return;
        }
        case "chat:stream:chunk":
          return void (reply && (reply.content += told.delta));
        case "chat:stream:reasoning":
          return void (reply && (reply.reasoning += told.delta));
        case "chat:stream:tool-activity":
          return void reply?.toolActivities.push(told.activity);
        case "chat:stream:complete":
        case "chat:stream:error":
          replies.delete(conversationId);
          ended.set(conversationId, told.runId);
      }
    },
    join(conversationId, page) {
      if (!page.reply) return page;
      if (ended.get(conversationId) === page.reply.runId) return undefined;
      const heard = replies.get(conversationId);
      if (heard?.questionId !== page.reply.questionId) return page;
      return { ...page, reply: { ...page.reply, ...heard, toolActivities: [...heard.toolActivities] } };
    },
    forget: () => replies.clear(),
  };
}
