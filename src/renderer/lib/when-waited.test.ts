/*
 * Blocks the thread for real to see how the wait counts: first one long standstill, then a page
 * that hangs again and again.
 */
import { expect, test, vi } from "vitest";
import { whenWaited } from "./when-waited";

const LIMIT_MS = 100;
const standStill = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);

test("whoever stood still hears the answers first, and who always does gives up too", async () => {
  const giveUp = vi.fn();
  const endWait = whenWaited(LIMIT_MS, giveUp);
  const answer = new Promise<void>((resolve) => setTimeout(resolve, LIMIT_MS * 2)).then(endWait);
  standStill(LIMIT_MS * 3);
  await answer;
  expect(giveUp).not.toHaveBeenCalled();

  // Each part of 10 ms takes about 50 here, so the twentieth part gives up, not the tenth.
  const hanging = setInterval(() => standStill(LIMIT_MS / 2), 1);
  await new Promise<void>((resolve) => whenWaited(LIMIT_MS, resolve));
  clearInterval(hanging);
});
