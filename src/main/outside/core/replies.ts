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

interface Heard extends Pick<ReplyInProgress, "content" | "reasoning" | "toolActivities"> {
  /** Absent for one that was already being written when this desktop came to hear of it. */
  questionId?: string;
}

export interface CoreReplies {
  hear<Name extends PushName>(name: Name, payload: ArgumentsOf<Name>[0]): void;
  /** Whether all of the reply was heard. Otherwise the news must catch up with the Core's answer before `merge`. */
  isWhole(conversationId: string): boolean;
  /** Undefined when the reply has ended since the Core answered: it stands among the messages by now. */
  merge(conversationId: string, page: RecentMessages): RecentMessages | undefined;
  /** Too much was missed. */
  forget(): void;
}

/** All that one of them can say; which it is, its name tells. */
type Told = ChatStreamDelta & ChatStreamToolActivity & { message: ConversationMessage };

export function createCoreReplies(): CoreReplies {
  const replies = new Map<string, Heard>();
  function replyIn(conversationId: string): Heard {
    const reply = replies.get(conversationId) ?? { content: "", reasoning: "", toolActivities: [] };
    replies.set(conversationId, reply);
    return reply;
  }
  /** The last one of each conversation. */
  const ended = new Map<string, string>();

  return {
    hear(name, payload) {
      const { conversationId, ...told } = payload as Told;
      switch (name) {
        case "chat:stream:user": {
          const questionId = told.message.id;
          replies.set(conversationId, { questionId, content: "", reasoning: "", toolActivities: [] });
          return;
        }
        case "chat:stream:chunk":
          return void (replyIn(conversationId).content += told.delta);
        case "chat:stream:reasoning":
          return void (replyIn(conversationId).reasoning += told.delta);
        case "chat:stream:tool-activity":
          return void replyIn(conversationId).toolActivities.push(told.activity);
        case "chat:stream:complete":
        case "chat:stream:error":
          replies.delete(conversationId);
          ended.set(conversationId, told.runId);
      }
    },
    isWhole: (conversationId) => replies.get(conversationId)?.questionId !== undefined,
    merge(conversationId, page) {
      if (!page.reply) return page;
      const { runId, questionId, content, reasoning, toolActivities } = page.reply;
      if (ended.get(conversationId) === runId) return undefined;
      const heard = replyIn(conversationId);
      if (heard.questionId === undefined) {
        const known = new Set(toolActivities.map((activity) => JSON.stringify(activity)));
        const newer = heard.toolActivities.filter((activity) => !known.has(JSON.stringify(activity)));
        Object.assign(heard, {
          questionId,
          content: continued(content, heard.content),
          reasoning: continued(reasoning, heard.reasoning),
          toolActivities: [...toolActivities, ...newer],
        });
      }
      if (heard.questionId !== questionId) return page;
      return { ...page, reply: { ...page.reply, ...heard, questionId, toolActivities: [...heard.toolActivities] } };
    },
    forget: () => replies.clear(),
  };
}

/** `news` may begin within the text, and reaches at least to its end. */
function continued(text: string, news: string): string {
  let overlap = Math.min(text.length, news.length);
  while (!text.endsWith(news.slice(0, overlap))) overlap--;
  return text + news.slice(overlap);
}
