/*
 * Plays the server's part against the queue: pushes are added as sent or unsent, the page's count
 * confirms them, and `resume` hands out what is left. Counts run from the load of a page, not from
 * the last confirmation.
 */
import { expect, test } from "vitest";
import { createPushQueue } from "./push-queue";

const push = (text: string) => [Buffer.from(text)];
const texts = (pushes: readonly (readonly Uint8Array[])[]) => pushes.map(([text]) => String(text));

test("a page that comes back gets what it lacks, once and in order", () => {
  const queue = createPushQueue();
  queue.add(push("before any page"), false);
  expect(texts(queue.resume("first", 0).pushes)).toEqual(["before any page"]);
  for (const text of ["a", "b", "c"]) queue.add(push(text), true);
  // Confirms "before any page" and "a"; "b" and "c" stay.
  queue.received(2);
  queue.add(push("while away"), false);
  // This page had confirmed two, and has received three.
  expect(texts(queue.resume("first", 3).pushes)).toEqual(["c", "while away"]);
  // Handing out confirms nothing, so the same count gives the same pushes again.
  expect(texts(queue.resume("first", 3).pushes)).toEqual(["c", "while away"]);
});

test("a page that loads anew gets only what came after the old one had gone", () => {
  const queue = createPushQueue();
  queue.resume("old", 0);
  queue.add(push("for the old page"), true);
  queue.add(push("while loading"), false);
  // Another page name drops the one push that had gone out to the old page.
  expect(texts(queue.resume("new", 0).pushes)).toEqual(["while loading"]);
  queue.received(1);
  expect(queue.resume("new", 1).pushes).toEqual([]);
});

test("a page that takes nothing costs the host a bounded amount, and learns that it missed something", () => {
  const queue = createPushQueue();
  queue.resume("stuck", 0);
  // The limit of 64 MiB is compared with what already waits: 0 and 50 MiB pass, 100 MiB does not,
  // and both large pushes are dropped.
  const large = [new Uint8Array(50 * 1024 * 1024)];
  expect(queue.add(large, true)).toBe(true);
  expect(queue.add(large, true)).toBe(true);
  expect(queue.add(push("one too many"), true)).toBe(false);
  queue.add(push("later"), false);
  // The count of 1 drops nothing, because the push that met a full queue is not marked as sent.
  const { isComplete, pushes } = queue.resume("stuck", 1);
  expect(isComplete).toBe(false);
  expect(texts(pushes)).toEqual(["one too many", "later"]);
  // The loss is reported once. From 1 to 3 the count confirms the two pushes left.
  expect(queue.resume("stuck", 3).isComplete).toBe(true);
});
