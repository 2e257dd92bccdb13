import { setTimeout as pause } from "node:timers/promises";

const LOOK_MS = 10;
const LONGEST_MS = 1_000;

let calm: Promise<void> | undefined;

/**
 * For what can wait while much begins at once: resolves when the program has caught up with its work, so that a timer comes
 * in time, and after a second in any case.
 */
export function whenCalm(): Promise<void> {
  return (calm ??= catchUp().finally(() => (calm = undefined)));
}

async function catchUp(): Promise<void> {
  const latest = performance.now() + LONGEST_MS;
  for (let since = performance.now(); ; since = performance.now()) {
    await pause(LOOK_MS);
    const now = performance.now();
    if (now - since < 2 * LOOK_MS || now > latest) return;
  }
}
