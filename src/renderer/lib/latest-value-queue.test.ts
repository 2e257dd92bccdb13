/*
 * Checks that the queue saves one value at a time, skips those overtaken before their save began,
 * and still works after a failure. `slowQueue` keeps each save open in `saves` until the test ends
 * it by hand, so values can be replaced or cancelled while one is under way. `saved` joins the
 * values in the order in which their saves began.
 */
import { expect, test } from "vitest";
import { createLatestValueQueue } from "./latest-value-queue";

/** A queue whose saves end when the test says so. */
function slowQueue() {
  const saves: { value: string; succeed(): void; fail(): void }[] = [];
  const queue = createLatestValueQueue(
    (value: string) =>
      new Promise<void>((resolve, reject) =>
        saves.push({ value, succeed: resolve, fail: () => reject(new Error(`${value} failed`)) }),
      ),
  );
  const saved = () => saves.map(({ value }) => value).join("");
  // The next save begins only some microtasks after the last one has ended, so this has to poll.
  const nextSave = (count: number) => expect.poll(() => saves.length).toBe(count);
  return { queue, saves, saved, nextSave };
}

test("only the newest of the values that wait is saved, one save at a time", async () => {
  const { queue, saves, saved, nextSave } = slowQueue();
  await queue.flush();
  expect(saves).toEqual([]);

  queue.replace("a");
  queue.replace("b");
  const run = queue.flush();
  expect(queue.flush()).toBe(run);
  await nextSave(1);
  // "b" is under way and no longer waits, so "c" takes no place but the empty one, and "d" then
  // overtakes it.
  queue.replace("c");
  queue.replace("d");
  saves[0]!.succeed();
  await nextSave(2);
  expect(queue.hasPending()).toBe(true);
  saves[1]!.succeed();
  await run;
  expect(saved()).toBe("bd");
  expect(queue.hasPending()).toBe(false);
});

test("a save that fails at once leaves a queue that works", async () => {
  const saved: string[] = [];
  const queue = createLatestValueQueue((value: string) => {
    if (saved.push(value) === 1) throw new Error("refused");
    return Promise.resolve();
  });
  queue.replace("a");
  // The save throws before any promise exists. Were the run to end before `flush` has stored it,
  // the rejected run would stay there and "b" would never be saved.
  const run = queue.flush();
  queue.replace("b");
  await expect(run).rejects.toThrow("refused");
  await queue.flush();
  expect(saved).toEqual(["a", "b"]);
});

test.each([
  { meanwhile: "nothing", waiting: "a" },
  { meanwhile: "a newer value", waiting: "b" },
  { meanwhile: "a cancellation", waiting: null },
])("a save fails, and $meanwhile came meanwhile", async ({ meanwhile, waiting }) => {
  const { queue, saves, saved, nextSave } = slowQueue();
  queue.replace("a");
  const run = queue.flush();
  await nextSave(1);
  if (meanwhile === "a newer value") queue.replace("b");
  if (meanwhile === "a cancellation") queue.cancel();
  // Called before the failure, while there is still a run to wait for.
  const settled = queue.settle();
  saves[0]!.fail();
  await expect(run).rejects.toThrow("a failed");
  await settled;

  // A failed value comes back only when nothing newer waits and nobody has cancelled since its
  // save began.
  expect(queue.hasPending()).toBe(waiting !== null);
  if (waiting === null) return;
  const retry = queue.flush();
  await nextSave(2);
  saves[1]!.succeed();
  await retry;
  expect(saved()).toBe(`a${waiting}`);
});
