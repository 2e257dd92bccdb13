/*
 * Checks that linkedFile cuts fragments and line numbers, decodes before it looks for another
 * machine, and keeps a "%" that decodes to nothing.
 */
import { expect, test } from "vitest";
import { linkedFile } from "./linked-file";

test.each([
  ["%E6%8A%A5%E5%91%8A.md#top", "报告.md"],
  ["src/total.ts:12:3", "src/total.ts"],
  ["./Makefile", "./Makefile"],
  ["100%.txt", "100%.txt"],
  ["#part.1", undefined],
  ["mailto:a@example.com", undefined],
  ["//example.com/a.png", undefined],
  ["%5C%5Cexample.com%5Ca.png", undefined],
])("%s names %s", (address, path) => expect(linkedFile(address)).toBe(path));
