import { setImmediate, setTimeout as wait } from "node:timers/promises";

const SHORT_MS = 5;
/** For each moment that a server's words take, so many belong to the windows and everybody else. */
const TIMES = 3;
const LONGEST_MS = 1_000;

/** Resolves when the others have had their turn too. `since` is when what a server said began to be heard. */
export async function leaveTimeToOthers(since: number): Promise<void> {
  await setImmediate();
  const spentMs = performance.now() - since;
  if (spentMs > SHORT_MS) await wait(Math.min(TIMES * spentMs, LONGEST_MS));
}
