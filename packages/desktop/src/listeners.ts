import type { Release } from "./runtime";

export interface Listeners<Arguments extends unknown[], Result = void> {
  add(listener: (...args: Arguments) => Result): Release;
  /** Calls every listener, oldest first, and gives back what they returned. */
  call(...args: Arguments): Result[];
}

export function createListeners<Arguments extends unknown[], Result = void>(): Listeners<Arguments, Result> {
  const entries = new Set<{ listener: (...args: Arguments) => Result }>();
  return {
    add(listener) {
      // The same function may listen twice, and each release ends only its own listening.
      const entry = { listener };
      entries.add(entry);
      return () => void entries.delete(entry);
    },
    call: (...args) => [...entries].map(({ listener }) => listener(...args)),
  };
}
