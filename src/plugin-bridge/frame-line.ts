import type {
  FrameNews,
  FrameQuestion,
  PluginPagePushes,
  PluginPagePushName,
  PluginPageRequestName,
  PluginPageRequests,
} from "@riziro/shared/plugins";

/** The page's way to the window around it, which passes on to the host what it is asked. */
export interface FrameLine {
  /** Rejects with the host's own words. */
  ask<Name extends PluginPageRequestName>(
    name: Name,
    ...args: PluginPageRequests[Name]["args"]
  ): Promise<PluginPageRequests[Name]["answer"]>;
  onPush<Name extends PluginPagePushName>(name: Name, listener: (...payload: PluginPagePushes[Name]) => void): void;
}

export function openFrameLine(owner: Window): FrameLine {
  const waiting = new Map<string, PromiseWithResolvers<unknown>>();
  const listeners = new Map<string, (...payload: never) => void>();

  const hear = (event: MessageEvent<FrameNews>) => {
    if (event.source !== owner) return;
    // The page's own listeners have nothing to do with it.
    event.stopImmediatePropagation();
    const news = event.data;
    if ("push" in news) return listeners.get(news.push)?.(...(news.payload as never));
    const question = waiting.get(news.answer);
    waiting.delete(news.answer);
    if ("failure" in news) question?.reject(new Error(news.failure));
    else question?.resolve(news.value);
  };
  window.addEventListener("message", hear, { capture: true });

  return {
    // What cannot be sent, such as a function, rejects too.
    async ask(name, ...args) {
      const question = Promise.withResolvers<unknown>();
      const ask = crypto.randomUUID();
      owner.postMessage({ ask, name, args } satisfies FrameQuestion, "*");
      waiting.set(ask, question);
      return (await question.promise) as never;
    },
    onPush: (name, listener) => void listeners.set(name, listener),
  };
}
