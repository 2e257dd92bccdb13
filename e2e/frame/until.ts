import { patienceMs } from "../../tools/testing/patience.mjs";

/** Each look costs the application something too, so those who wait long look less often. */
const pauseAfter = (waitedMs: number) => Math.min(Math.max(20, waitedMs / 20), 250);

/** Waits for a condition and yields its value. Tests wait for what happens, never for time to pass. */
export async function until<Value>(
  what: string,
  condition: () => Value | undefined | false | Promise<Value | undefined | false>,
  limitMs = patienceMs,
): Promise<Value> {
  const start = performance.now();
  for (;;) {
    const value = await condition();
    if (value !== undefined && value !== false) return value;
    const waitedMs = performance.now() - start;
    if (waitedMs > limitMs) throw new Error(`Waited ${limitMs / 1000} s in vain: ${what}`);
    await new Promise((resolve) => setTimeout(resolve, pauseAfter(waitedMs)));
  }
}
