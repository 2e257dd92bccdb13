/*
 * Checks how messages are grouped into rounds and how rounds are shared among bars.
 */
import { expect, test } from "vitest";
import { groupNavigationRounds, shareBars } from "./rounds";

test("a round begins with a question, or with whatever comes first", () => {
  const roles = ["assistant", "user", "system", "assistant", "assistant", "user"] as const;
  const { rounds, places } = groupNavigationRounds(roles.map((role, index) => ({ id: `${index}`, role, content: "" })));
  expect(rounds.map(({ anchor, reply }) => `${anchor.id}:${reply?.id ?? ""}`)).toEqual(["0:", "1:3", "5:"]);
  // The system message and the second reply open no round; both stay in round 1.
  expect([...places.values()]).toEqual([0, 1, 1, 1, 1, 2]);
});

test.each([
  [0, ""],
  [2, "0-1 1-2"],
  [10, "0-3 3-6 6-10"],
])("%i rounds on at most three bars", (count, expected) => {
  // Ten rounds on three bars start at the floors of 0, 3.33 and 6.67.
  const bars = shareBars(count, 3).map(({ from, to }) => `${from}-${to}`);
  expect(bars.join(" ")).toBe(expected);
});
