/*
 * Checks the order and timing of three helpers for background work: the keyed queue, the shared
 * flight and the retries. The first two run on real timers, with a gate or short pauses deciding
 * what overlaps. The retries run on a fake clock, so that a minute passes at once.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createKeyedQueue } from "./keyed-queue";
import { createRetries } from "./retries";
import { createSingleFlight } from "./single-flight";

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
  // The expectation is attached before the gate opens, so a1's failure is already handled when it
  // comes.
  const failed = expect(queue.run("a", step("a1"))).rejects.toThrow("broken");
  void queue.run("a", step("a2"));
  // b finishes while a1 is still held at the gate, and a2 has not begun.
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
  // The count rises when a flight ends, so its number names the flight: both early callers of "a"
  // get 1, "b" gets 2 and the later "a" gets 3.
  const work = () => pause(5).then(() => ++count);
  expect(await Promise.all([flights.run("a", work), flights.run("a", work), flights.run("b", work)])).toEqual([
    1, 1, 2,
  ]);
  expect(await flights.run("a", work)).toBe(3);
});

test("what fails is tried until it succeeds, unless something newer has taken its place", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const report = vi.fn();
  const attempt = createRetries(report);
  const stored: string[] = [];
  let isFull = true;
  const store = (text: string) => () => {
    if (isFull) throw new Error("磁盘已满");
    stored.push(text);
  };
  attempt("a", store("old"));
  attempt("a", store("new"));
  attempt("b", store("b"));
  isFull = false;
  vi.advanceTimersByTime(60_000);
  // Each of the three attempts fails once at first, hence three reports. "new" cancelled the timer
  // of "old", so after the wait only "new" and "b" are stored, with no further report.
  expect([stored, report.mock.calls.length]).toEqual([["new", "b"], 3]);
});
