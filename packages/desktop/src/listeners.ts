import type { Release } from "./runtime";

export interface Listeners<Arguments extends unknown[], Result = void> {
  add(listener: (...args: Arguments) => Result): Release;
  /** Calls every listener, oldest first, and gives back what they returned. */
  call(...args: Arguments): (Result | undefined)[];
}

export function createListeners<Arguments extends unknown[], Result = void>(): Listeners<Arguments, Result> {
  const entries = new Set<{ listener: (...args: Arguments) => Result }>();

  /** A listener that fails keeps neither the others from hearing nor the caller from going on. */
  function callOne(listener: (...args: Arguments) => Result, args: Arguments): Result | undefined {
    try {
      return listener(...args);
    } catch (error) {
      queueMicrotask(() => {
        throw error;
      });
      return undefined;
    }
  }

  return {
    add(listener) {
      // The same function may listen twice, and each release ends only its own listening.
      const entry = { listener };
      entries.add(entry);
      return () => void entries.delete(entry);
    },
    call: (...args) => [...entries].map(({ listener }) => callOne(listener, args)),
  };
}
