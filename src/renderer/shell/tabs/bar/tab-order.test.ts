/*
 * Checks how places are counted when a tab moves, and which tabs the closing commands name.
 */
import { expect, test } from "vitest";
import { moveTab, scratchTab, type TabRecord } from "../../../state";
import { buildTabBarItems } from "./tab-bar-items";
import { closeCandidates } from "./tab-order";

const chat = (id: string): TabRecord => ({ id, type: "chat", sessionId: id, title: id });
const tabs = [scratchTab, chat("a"), chat("b"), chat("c")];
/**
 * Leaves out the first entry, the scratch tab.
 */
const order = (list: readonly TabRecord[]) =>
  list
    .slice(1)
    .map(({ id }) => id)
    .join("");

// Places count the scratch tab as 0. So 99 ends at the last place, and 0 ends at 1, just behind
// the scratch tab.
test.each([
  ["a", 3, "bca"],
  ["c", 1, "cab"],
  ["b", 99, "acb"],
  ["b", 0, "bac"],
])("%s moved to place %i", (id, place, expected) => {
  const moved = moveTab(tabs, id, place);
  expect(moved[0]).toBe(scratchTab);
  expect(order(moved)).toBe(expected);
});

test("a move that changes nothing keeps the list", () => {
  // Already at place 2. Identity matters: moveItem compares references to see that nothing moved.
  expect(moveTab(tabs, "b", 2)).toBe(tabs);
  expect(moveTab(tabs, "gone", 1)).toBe(tabs);
  expect(moveTab(tabs, scratchTab.id, 3)).toBe(tabs);
});

test("the scratch tab is never among those to close", () => {
  const items = buildTabBarItems(tabs, []);
  expect(closeCandidates(items, "b")).toEqual({ others: ["a", "c"], right: ["c"] });
  expect(closeCandidates(items, scratchTab.id)).toEqual({ others: ["a", "b", "c"], right: ["a", "b", "c"] });
});
