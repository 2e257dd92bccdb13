import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import type { ArgumentsOf, PushName } from "@riziro/shared/messages";
import type { ReplyReader } from "./service";

/** Which windows hear the replies that are being written. */
interface ReplyAudience {
  /** The window that asks reads the reply; once all its readers are closed, every window does. */
  readerFor(conversationId: string, window: DesktopWindow): ReplyReader;
  /** For a window that has come to show the conversation in the middle of a reply. */
  add(conversationId: string, window: DesktopWindow): void;
}

/** Hears every reply too, without being a window. */
export type ReplyFollower = (conversationId: string, channel: PushName, payload: unknown) => void;

export function createReplyAudience(messages: PageMessages, told: ReplyFollower): ReplyAudience {
  const audiences = new Map<string, Set<DesktopWindow>>();

  return {
    readerFor(conversationId, asker) {
      const windows = new Set([asker]);
      function push<Name extends PushName>(name: Name, ...payload: ArgumentsOf<Name>): void {
        const open = [...windows].filter(({ isClosed }) => !isClosed);
        if (open.length === 0) messages.sendToAll(name, ...payload);
        for (const window of open) window.send(name, ...payload);
        told(conversationId, name, payload[0]);
      }
      return {
        asked(event) {
          audiences.set(conversationId, windows);
          push("chat:stream:user", event);
        },
        text: (event) => push("chat:stream:chunk", event),
        reasoning: (event) => push("chat:stream:reasoning", event),
        toolActivity: (event) => push("chat:stream:tool-activity", event),
        rest: (event) => push("chat:stream:rest", event),
        complete(event) {
          audiences.delete(conversationId);
          push("chat:stream:complete", event);
        },
        failed(event) {
          audiences.delete(conversationId);
          push("chat:stream:error", event);
        },
      };
    },
    add: (conversationId, window) => void audiences.get(conversationId)?.add(window),
  };
}
