/*
 * Runs a one-hour limit on a fake clock, which proves that repeated looks add nothing and long
 * gaps add little.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createWorkTime } from ".";

const MINUTE = 60_000;

test("an hour of work is one hour however many look at it, and a night in which the computer sleeps is none", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const time = createWorkTime(60 * MINUTE);
  const after = (minutes: number) => (vi.advanceTimersByTime(minutes * MINUTE), time.whyOver(false));
  for (let minute = 1; minute < 30; minute++) expect([after(1), after(0)]).toEqual([undefined, undefined]);
  // Ten hours count as two minutes, the most for one look: 29 + 2 makes 31, so the loop goes on at
  // 32.
  expect(after(10 * 60)).toBeUndefined();
  for (let minute = 32; minute < 60; minute++) expect(after(1)).toBeUndefined();
  expect(after(1)).toContain("超时");
});
