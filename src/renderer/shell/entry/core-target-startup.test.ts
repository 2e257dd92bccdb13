/*
 * Tests how long waitForCoreTargetStartup holds the window back, on fake timers and with a source
 * made up for each case. The source hands out prepared poll answers and keeps the callback for
 * pushes, so a test can drive both ways in which the wait may end. Every case also checks that no
 * timer remains afterwards.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { waitForCoreTargetStartup, type CoreTargetSource } from "./core-target-startup";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const restoring = { currentId: "remote", startup: "restoring" } as const;
/**
 * Without a `startup` field the target counts as settled.
 */
const settled = { currentId: "remote" };

/** Answers one snapshot per poll, the last one for ever; an error stands for a failing poll. */
function start(polls: (Awaited<ReturnType<CoreTargetSource["listCoreTargets"]>> | Error)[]) {
  let push: Parameters<CoreTargetSource["onCoreTargetChanged"]>[0] | undefined;
  const source: CoreTargetSource = {
    listCoreTargets: async () => {
      // The last answer stays in the list, so polling can go on for as long as a test lets it.
      const answer = polls.length > 1 ? polls.shift()! : polls[0]!;
      if (answer instanceof Error) throw answer;
      return answer;
    },
    onCoreTargetChanged: (callback) => {
      push = callback;
      return () => (push = undefined);
    },
  };
  // `push` is a function because the callback comes and goes: it is undefined again once the wait
  // has unsubscribed.
  const state = { isOver: false, push: () => push };
  void waitForCoreTargetStartup(source).then(() => (state.isOver = true));
  return state;
}

test.each([
  ["a settled Core opens at once", [settled], 0],
  ["the local target opens at once", [{ ...restoring, currentId: "local" }], 0],
  ["an unreachable Core does not hold", [{ currentId: "remote", startup: "offline" as const }], 0],
  ["a poll finds the end of restoring; a failed one changes nothing", [restoring, new Error("x"), settled], 1_000],
  ["it opens after half a minute whatever happens", [restoring], 30_000],
])("%s", async (_, polls, openAfterMs) => {
  const wait = start(polls);
  if (openAfterMs > 0) {
    // Stops one millisecond early, so that opening too soon fails as well: still closed at 999,
    // open at 1,000.
    await vi.advanceTimersByTimeAsync(openAfterMs - 1);
    expect(wait.isOver).toBe(false);
  }
  await vi.advanceTimersByTimeAsync(1);
  expect(wait.isOver).toBe(true);
  expect(wait.push()).toBeUndefined();
  expect(vi.getTimerCount()).toBe(0);
});

test("a push ends it before the next poll", async () => {
  const wait = start([restoring]);
  await vi.advanceTimersByTimeAsync(100);
  expect(wait.isOver).toBe(false);
  wait.push()!(settled);
  // No time passes; this only lets the promise callbacks run that set `isOver`.
  await vi.advanceTimersByTimeAsync(0);
  expect(wait.isOver).toBe(true);
  expect(vi.getTimerCount()).toBe(0);
});
