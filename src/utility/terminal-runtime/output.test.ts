/*
 * Drives the output of one shell with a false clock and records what it posts and when it stops or
 * continues the shell. No real terminal takes part, so the order of batches and the limits can be
 * checked exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createOutput, MOST_ON_THE_WAY, OUTPUT_FLUSH_DELAY_MS } from "./output";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function watchOutput() {
  const posted: string[] = [];
  const flow: string[] = [];
  const output = createOutput({
    // Data of more than nine characters is recorded by its length, which keeps the large batches
    // readable.
    post: ({ sequence, data }) => posted.push(`${sequence}:${data.length > 9 ? data.length : data}`),
    pause: () => flow.push("pause"),
    resume: () => flow.push("resume"),
  });
  return { output, posted, flow };
}

test("what comes together leaves together; the answer to a key does not wait, and nothing comes after the end", () => {
  const { output, posted } = watchOutput();
  output.add("a");
  output.add("b");
  expect(posted).toEqual([]);
  vi.advanceTimersByTime(OUTPUT_FLUSH_DELAY_MS);
  output.answerNext();
  output.add("c");
  expect(posted).toEqual(["1:ab", "2:c"]);
  output.add("last");
  // The end sends "last" without waiting for the timer.
  output.end();
  output.add("late");
  vi.advanceTimersByTime(1000);
  expect(posted).toEqual(["1:ab", "2:c", "3:last"]);
});

test("a shell stands still while too much of its output waits, and loses none of it", () => {
  const { output, posted, flow } = watchOutput();
  // Two halves reach the limit exactly, which already pauses. After batch 1 is taken, 500,010
  // characters still wait, just over the half at which the shell may go on.
  const half = "x".repeat(MOST_ON_THE_WAY / 2);
  for (const piece of [half, half, "rest of it"]) {
    output.add(piece);
    vi.advanceTimersByTime(OUTPUT_FLUSH_DELAY_MS);
  }
  expect(flow).toEqual(["pause"]);
  output.taken(1);
  expect(flow).toEqual(["pause"]);
  output.taken(3);
  output.taken(3);
  expect(flow).toEqual(["pause", "resume"]);
  expect(posted).toEqual([`1:${half.length}`, `2:${half.length}`, "3:10"]);
});
