/*
 * Checks what is kept of a command's output when characters arrive split between two streams, and
 * when there is more than the limit.
 */
import { expect, test } from "vitest";
import { createOutputTail } from "./output-tail";

test("a character that comes in two pieces is whole, whatever the other stream says between them", () => {
  const tail = createOutputTail();
  const bytes = Buffer.from("好");
  // One byte of three is held back until the rest comes, so "!" lands first.
  tail.append(bytes.subarray(0, 1), "stdout");
  tail.append(Buffer.from("\x1b[31m!\x1b[0m"), "stderr");
  tail.append(bytes.subarray(1), "stdout");
  expect(tail.read()).toEqual({ output: "!好", isTruncated: false });
});

test("of a long output the last 2 Mi characters stay", () => {
  const tail = createOutputTail();
  // Each letter fills 3 MiB, which is 1 Mi characters, so the last two letters remain.
  for (const letter of "一二三四五六七八九十") tail.append(Buffer.alloc(3 * 2 ** 20, letter), "stdout");
  const { output, isTruncated } = tail.read();
  expect([output.length, output[0], output.at(-1), isTruncated]).toEqual([2_097_152, "九", "十", true]);
});
