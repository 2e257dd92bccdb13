/*
 * Checks the order, sharing and retries of the work helpers by means of step lists, counters and a
 * gate that holds work back. The retry test runs on fake timers, so its minutes pass at once; the
 * others wait in real time.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { whenCalm } from "./calm";
import { createKeyedQueue } from "./keyed-queue";
import { sideBySide } from "./side-by-side";
import { createSingleFlight } from "./single-flight";
import { createSoon } from "./soon";

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

test("work of one key runs in order, also after a failure; other keys do not wait", async () => {
  const queue = createKeyedQueue();
  const steps: string[] = [];
  const gate = Promise.withResolvers<void>();
  const step = (name: string) => async () => {
    steps.push(`${name} begins`);
    await (name === "a1" ? gate.promise : pause(0));
    steps.push(`${name} ends`);
    if (name === "a1") throw new Error("broken");
  };
  const failed = expect(queue.run("a", step("a1"))).rejects.toThrow("broken");
  void queue.run("a", step("a2"));
  // Work for b can end only if it does not wait for a1, which is held at the gate; a2 must not
  // have begun by then.
  await queue.run("b", step("b"));
  expect(steps).toEqual(["a1 begins", "b begins", "b ends"]);
  gate.resolve();
  await queue.settled();
  expect(steps.slice(3)).toEqual(["a1 ends", "a2 begins", "a2 ends"]);
  await failed;
});

test("who asks during a flight shares it, who asks later gets a new one", async () => {
  const flights = createSingleFlight<number>();
  let count = 0;
  const work = () => pause(5).then(() => ++count);
  expect(await Promise.all([flights.run("a", work), flights.run("a", work), flights.run("b", work)])).toEqual([
    1, 1, 2,
  ]);
  expect(await flights.run("a", work)).toBe(3);
});

test("so many are worked on at a time, and a failure is told when nothing is under way any more", async () => {
  let underWay = 0;
  const work = async (ms: number) => {
    expect(++underWay).toBeLessThanOrEqual(2);
    await pause(ms);
    underWay--;
    if (ms === 1) throw new Error("broken");
    return ms * 2;
  };
  expect(await sideBySide([9, 2, 3, 4], 2, work)).toEqual([18, 4, 6, 8]);
  const begun: number[] = [];
  // The 1 fails while the 9 is still under way: 2 and 3 never begin, and the rejection comes once
  // `underWay` is back at 0.
  const failing = sideBySide([9, 1, 2, 3], 2, (ms) => (begun.push(ms), work(ms)));
  await expect(failing).rejects.toThrow("broken");
  expect([begun, underWay]).toEqual([[9, 1], 0]);
});

test("what is asked for many times is done once, again until it succeeds, and at the latest when the program ends", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, "error").mockImplementation(() => {});
  let isFull = false;
  const work = vi.fn(() => {
    if (isFull) throw new Error("ENOSPC");
  });
  const soon = createSoon("x", work, 1000);
  const countAfter = (ms: number) => (vi.advanceTimersByTime(ms), work.mock.calls.length);
  soon();
  expect(countAfter(900)).toBe(0);
  soon();
  expect([countAfter(100), countAfter(60_000)]).toEqual([1, 1]);
  isFull = true;
  soon();
  // The work fails at 1000 ms and again 500 ms later. The next try is then 1000 ms away, so the
  // last 500 ms add no call.
  expect([countAfter(1000), countAfter(500), countAfter(500)]).toEqual([2, 3, 3]);
  // Each new request sets the count of failures back, so after ten more failures, 13 calls in all,
  // the next try is still only 500 ms away.
  for (let change = 0; change < 10; change++) {
    soon();
    soon.now();
  }
  isFull = false;
  expect([countAfter(500), countAfter(60_000)]).toEqual([14, 14]);
  // Nothing is planned here, so the listener that the next request adds can be told apart. Calling
  // it does the work and cancels the timer: 15 calls, not 16.
  const others = process.listeners("exit");
  soon();
  const atEnd = process.listeners("exit").find((listener) => !others.includes(listener))!;
  atEnd(0);
  expect(countAfter(60_000)).toBe(15);
});

test("what can wait lets those go first who have much to do", async () => {
  let isCalm = false;
  void whenCalm().then(() => (isCalm = true));
  for (let piece = 0; piece < 5; piece++) {
    const until = performance.now() + 40;
    while (performance.now() < until);
    // Lets the overdue 10 ms timer fire: it comes after 40 ms, and 20 ms or more means not calm.
    // Five such pieces stay well below the limit of one second.
    await nextTurn();
    expect(isCalm).toBe(false);
  }
  await expect.poll(() => isCalm, { timeout: 5_000 }).toBe(true);
});
