/*
 * Tests the lock first with four rivals in one process, then with an owner in another process that
 * is killed while it holds the lock.
 */
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { expect, test, vi } from "vitest";
import { slowness } from "../testing/wine";
import { oneAtATime } from "./one-at-a-time.mjs";

test("work for the same key never overlaps", async () => {
  const key = randomUUID();
  const whenWaiting = vi.fn();
  let running = 0;
  let most = 0;
  const work = async () => {
    most = Math.max(most, ++running);
    // The pause keeps the work open long enough for the others to run into it; `most` would reach
    // 2 if two overlapped.
    await new Promise((resolve) => setTimeout(resolve, 20 * slowness));
    running--;
  };
  await Promise.all([1, 2, 3, 4].map(() => oneAtATime(key, { work, whenWaiting })));
  expect(most).toBe(1);
  expect(whenWaiting).toHaveBeenCalled();
});

test("a process that is killed while it works leaves no lock behind", async () => {
  const key = randomUUID();
  const script = `
    import { oneAtATime } from ${JSON.stringify(import.meta.resolve("./one-at-a-time.mjs"))};
    await oneAtATime("${key}", { work: () => { console.log("working"); return new Promise(() => {}); } });`;
  const owner = spawn(process.execPath, ["--input-type=module", "--eval", script], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Once "working" is printed the child holds the lock, so the call below has to wait.
  await once(owner.stdout, "data");

  // Killing from `whenWaiting` makes sure that the owner dies only after this process has met it.
  const done = oneAtATime(key, { work: () => "done", whenWaiting: () => owner.kill("SIGKILL") });
  expect(await done).toBe("done");
});
