import type { Atom, createStore } from "jotai";

const LONGEST_WAIT_MS = 30_000;

/** Resolves as soon as the condition holds, and also when that takes too long: whoever waits looks again. */
export function comesTrue(store: ReturnType<typeof createStore>, condition: Atom<boolean>): Promise<void> {
  return new Promise((resolve) => {
    function end(): void {
      release();
      clearTimeout(deadline);
      resolve();
    }
    const release = store.sub(condition, () => store.get(condition) && end());
    const deadline = setTimeout(end, LONGEST_WAIT_MS);
    if (store.get(condition)) end();
  });
}
