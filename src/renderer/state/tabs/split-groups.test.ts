/*
 * Checks the pure functions that pair tabs and divide the room between two panes. Pairs are
 * written as two letters and expanded by pairOf, so that each expectation shows sides and focus at
 * once. Where nothing should change, toBe asks for the very same array, not just an equal one.
 */
import { expect, test } from "vitest";
import { computePaneSlide, splitRatio } from "./pane-widths";
import {
  dropTabIntoSplitGroup,
  makeSplitGroup,
  pairAgentWithWorkTab,
  withoutLostTabs,
  type SplitGroup,
} from "./split-groups";
import type { TabRecord } from "./tab-record";

/** "ab" has a on the left and b on the right, "a-" an empty side; the capital letter has the focus. */
const pairOf = (letters: string): SplitGroup => {
  const [left, right] = [...letters].map((letter) => (letter === "-" ? "" : letter.toLowerCase()));
  // Without a capital letter the left side has the focus.
  const focused = [...letters].find((letter) => /[A-Z]/.test(letter)) ?? left!;
  return { leftTabId: left!, rightTabId: right!, focusedTabId: focused.toLowerCase() };
};
/**
 * Session a owns three previews and a terminal, while b has no work, so its tab can never fill a
 * side beside a.
 */
const tabs: TabRecord[] = [
  { id: "a", type: "agent", sessionId: "a", title: "a" },
  ...["p", "q", "r"].map((id): TabRecord => ({ id, type: "preview", sessionId: "a", title: id, filePath: id })),
  { id: "t", type: "terminal", sessionId: "a", title: "t", terminalId: "t" },
  { id: "b", type: "agent", sessionId: "b", title: "b" },
];

test.each([
  { pair: null, active: "a", dragged: "p", side: "right", expected: "aP", why: "a new pair" },
  { pair: null, active: "a", dragged: "a", side: "right", expected: null, why: "a tab beside itself" },
  { pair: "Ap", active: "a", dragged: "q", side: "right", expected: "aQ", why: "the other side gives way" },
  { pair: "Ap", active: "a", dragged: "q", side: "left", expected: "Qp", why: "the tab in front gives way" },
  { pair: "Ap", active: "a", dragged: "p", side: "left", expected: "Pa", why: "the sides change" },
  { pair: "Ap", active: "a", dragged: "a", side: "left", expected: null, why: "it is there already" },
  { pair: "A-", active: "a", dragged: "p", side: "right", expected: "aP", why: "the empty side is filled" },
] as const)("$dragged dropped on the $side beside $active: $why", ({ pair, active, dragged, side, expected }) => {
  const group = pair ? pairOf(pair) : undefined;
  expect(dropTabIntoSplitGroup(group, active, dragged, side)).toEqual(expected && pairOf(expected));
});

test("a file takes the place of another one beside its conversation, and of nothing else", () => {
  expect(pairAgentWithWorkTab([], tabs, "a", "p")).toEqual([pairOf("aP")]);
  // The agent stands on the right here, so q takes the left side from p, and the focus with it.
  expect(pairAgentWithWorkTab([pairOf("pA")], tabs, "a", "q")).toEqual([pairOf("Qa")]);
  // Only a preview gives way; the terminal keeps its side and the answer is null.
  expect(pairAgentWithWorkTab([pairOf("At")], tabs, "a", "q")).toBeNull();
  const pairs = [pairOf("Ap")];
  expect(pairAgentWithWorkTab(pairs, tabs, "a", "p")).toBe(pairs);
});

test("a side whose tab has closed waits for another one of the session, if there is one", () => {
  const pairs = [pairOf("aP")];
  expect(withoutLostTabs(pairs, tabs)).toBe(pairs);
  const left = tabs.filter(({ id }) => id !== "p");
  // q, r and t can still fill the side, so it stays empty and the focus moves from p to a.
  expect(withoutLostTabs(pairs, left)).toEqual([pairOf("A-")]);
  expect(
    withoutLostTabs(
      pairs,
      left.filter(({ id }) => id === "a" || id === "b"),
    ),
  ).toEqual([]);
  // Two empty sides are equal ids, which makeSplitGroup refuses.
  expect(makeSplitGroup("", "", "")).toBeNull();
});

test("the divider stops where a pane can hardly be used, and pushes it out from there", () => {
  // Less the gap of 1, 1000 is usable, and 360 / 1000 gives the least share of 0.36.
  expect(splitRatio(1001, 0.1)).toBe(0.36);
  expect(splitRatio(1001, 0.9)).toBe(0.64);
  // Two panes of 360 do not fit into 400, so the least share is capped at one half.
  expect(splitRatio(401, 0.9)).toBe(0.5);
  const slide = (pointerX: number, leftPaneWidth: number) =>
    computePaneSlide({ containerWidth: 1001, pointerX, leftPaneWidth, rightPaneWidth: 1000 - leftPaneWidth });
  expect(slide(200, 500)).toBeNull();
  expect(slide(400, 360)).toBeNull();
  // The divider's left edge is at 180.5 - 0.5 = 180, so 180 of the pane's 360 is pushed out.
  expect(slide(180.5, 360)).toEqual({ side: "left", slide: 180, paneWidth: 360, progress: 0.5 });
  // The push of 559.5 is cut to the right pane's width of 360, hence progress 1.
  expect(slide(1200, 640)).toMatchObject({ side: "right", progress: 1 });
});
