import type { DesktopWindow } from "@riziro/desktop";

/** Requests to the network that a page started and can cancel by the name that it gave them. */
interface CancellableRequests {
  run<Answer>(
    window: DesktopWindow,
    requestId: string,
    task: (signal: AbortSignal) => Promise<Answer>,
  ): Promise<Answer>;
  cancel(window: DesktopWindow, requestId: string): void;
}

/** A closed window cancels all of its requests, and a second one of the same name the first. */
export function createCancellableRequests(): CancellableRequests {
  const running = new Map<string, AbortController>();
  const keyOf = (window: DesktopWindow, requestId: string) => `${window.id} ${requestId}`;

  return {
    async run(window, requestId, task) {
      const key = keyOf(window, requestId);
      const controller = new AbortController();
      running.get(key)?.abort();
      running.set(key, controller);
      const release = window.on("closed", () => controller.abort());
      try {
        return await task(controller.signal);
      } finally {
        release();
        if (running.get(key) === controller) running.delete(key);
      }
    },
    cancel: (window, requestId) => running.get(keyOf(window, requestId))?.abort(),
  };
}
