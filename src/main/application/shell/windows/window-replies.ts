import { randomUUID } from "node:crypto";
import type { DesktopWindow } from "@riziro/desktop";
import type { ArgumentsOf, NameOfKind } from "@riziro/shared/messages";

const REPLY_LIMIT_MS = 10_000;

type WindowRequestName = NameOfKind<"window-request">;

/** What the host asks pages, and what they reply. A reply is input from outside. */
export interface WindowReplies {
  /** Fails when no reply comes in time, or `gone` says that the page will never give one. */
  ask<Name extends WindowRequestName>(
    window: DesktopWindow,
    name: Name,
    question: Omit<ArgumentsOf<Name>[0], "handoffId">,
    gone: AbortSignal,
  ): Promise<unknown>;
  /** A page replies. What nobody asked it is ignored. */
  receive(window: DesktopWindow, handoffId: unknown, reply: unknown): void;
}

export function createWindowReplies(): WindowReplies {
  const waiting = new Map<unknown, { window: DesktopWindow; take(reply: unknown): void }>();

  return {
    async ask(window, name, question, gone) {
      const handoffId = randomUUID();
      const ended = new AbortController();
      try {
        return await new Promise((resolve, reject) => {
          const leave = () => reject(new Error("交接窗口已关闭或重新加载"));
          if (gone.aborted || window.isClosed) return leave();
          gone.addEventListener("abort", leave, { signal: ended.signal });
          const timer = setTimeout(() => reject(new Error("窗口未及时确认交接")), REPLY_LIMIT_MS);
          ended.signal.addEventListener("abort", () => clearTimeout(timer));
          waiting.set(handoffId, { window, take: resolve });
          window.send(name, ...([{ ...question, handoffId }] as unknown as ArgumentsOf<typeof name>));
        });
      } finally {
        waiting.delete(handoffId);
        ended.abort();
      }
    },

    receive(window, handoffId, reply) {
      const question = waiting.get(handoffId);
      if (question?.window === window) question.take(reply);
    },
  };
}
