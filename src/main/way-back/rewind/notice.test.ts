/*
 * Pins down how `summarizeRewindResult` cleans, merges, shortens and caps the kept paths.
 */
import { expect, test } from "vitest";
import { summarizeRewindResult } from "./notice";

const summarize = (conflicts: string[]) =>
  summarizeRewindResult({ mode: "both", files: { restored: [], deleted: [], conflicts } }, 1);

test("a file's name adds no lines to the prompt, and many names add few", () => {
  // The first two names both become "a b" and count once; 301 characters are cut to 300 and an
  // ellipsis.
  expect(summarize(["a\n\tb ", "a b", "x".repeat(301)])?.keptPaths).toEqual(["a b", `${"x".repeat(300)}…`]);
  const many = summarize(Array.from({ length: 25 }, (_, number) => `file-${number}`));
  expect([many?.keptPaths.length, many?.keptCount]).toEqual([20, 25]);
});

test("a rewind that met no file tells the agent nothing", () => {
  expect(summarize([])).toBeUndefined();
});
