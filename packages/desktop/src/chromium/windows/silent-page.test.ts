/*
 * Drives the watch over a page with fake timers, first answering and then hanging, to check when
 * silence is reported.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DevToolsSession } from "../../devtools";
import { watchForSilence } from "./silent-page";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("tells of a page that stays silent, one call at a time", async () => {
  let isHanging = false;
  const page = { send: () => (isHanging ? new Promise(() => {}) : Promise.resolve()) };
  let finish = () => {};
  const onSilent = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)));
  const release = watchForSilence(page as unknown as DevToolsSession, onSilent);

  await vi.advanceTimersByTimeAsync(60_000);
  expect(onSilent).not.toHaveBeenCalled();
  // The beat at 75 s gets no answer, the one at 90 s reports it, and those at 105 s and 120 s are
  // skipped while that report is unfinished.
  isHanging = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(onSilent).toHaveBeenCalledTimes(1);
  finish();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(onSilent).toHaveBeenCalledTimes(2);
  release();
  expect(vi.getTimerCount()).toBe(0);
});
