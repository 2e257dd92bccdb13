/** How long after its load a page may still be building the views that listen. */
const startUpMs = 10_000;
const mostHeld = 1_000;

type Callback = (...payload: readonly unknown[]) => unknown;

export interface Subscriptions {
  deliver(name: string, payload: readonly unknown[]): void;
  subscribe(name: string, callback: Callback): () => void;
}

/**
 * Who listens to which push. What comes while the page starts and nobody listens yet waits for the first who does:
 * the host may speak to a window as soon as it has opened it.
 */
export function createSubscriptions(): Subscriptions {
  const subscriptions = new Map<string, Set<{ callback: Callback }>>();
  const held = new Map<string, (readonly unknown[])[]>();
  let isStarting = true;

  window.addEventListener("load", () =>
    setTimeout(() => {
      isStarting = false;
      held.clear();
    }, startUpMs),
  );

  function callAll(name: string, payload: readonly unknown[]): void {
    for (const { callback } of [...(subscriptions.get(name) ?? [])]) {
      try {
        callback(...payload);
      } catch (error) {
        reportError(error);
      }
    }
  }

  return {
    deliver(name, payload) {
      const earlier = held.get(name);
      if (earlier) {
        if (earlier.length < mostHeld) earlier.push(payload);
      } else if (isStarting && !subscriptions.get(name)?.size) held.set(name, [payload]);
      else callAll(name, payload);
    },

    subscribe(name, callback) {
      const entry = { callback };
      const entries = subscriptions.get(name) ?? new Set();
      subscriptions.set(name, entries.add(entry));
      // Not at once, so that everyone who subscribes in the same turn gets it.
      if (held.has(name))
        setTimeout(() => {
          if (entries.size === 0) return;
          const payloads = held.get(name) ?? [];
          held.delete(name);
          for (const payload of payloads) callAll(name, payload);
        });
      return () => void entries.delete(entry);
    },
  };
}
