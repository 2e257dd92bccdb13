import { setImmediate as nextTurn } from "node:timers/promises";

const SLICE_MS = 8;

/** For long work in small steps: awaited between them, it lets everybody else have their turn in time. */
export function createPace(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < SLICE_MS) return undefined;
    return nextTurn().then(() => void (since = performance.now()));
  };
}
