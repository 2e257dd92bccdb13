/*
 * Checks that three steps in a row wrap round at both ends, and that an empty list gives -1.
 */
import { expect, test } from "vitest";
import { cycleSwitcherCandidates } from "./cycle-candidates";

// In the first case the order of use is b, a, c, so from b the steps reach a, c and b.
test.each([
  ["abc", "b", "ba", 1, "acb"],
  ["abc", "b", "ba", -1, "cab"],
  ["abc", "x", "xba", 1, "bac"],
  ["abc", null, "", -1, "cba"],
  ["a", "a", "a", 1, "aaa"],
] as const)("among %s from %s, used as %s, steps of %i lead to %s", (candidates, start, mru, step, expected) => {
  const all = [...candidates].map((id) => ({ id }));
  let current: string | null = start;
  const passed = [1, 2, 3].map(() => (current = all[cycleSwitcherCandidates(all, current, [...mru], step)]!.id));
  expect(passed.join("")).toBe(expected);
  expect(cycleSwitcherCandidates([], start, [...mru], step)).toBe(-1);
});
