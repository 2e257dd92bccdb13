/*
 * Checks the path from messages to turns to layout to key movement, and the arithmetic of the
 * canvas view, without rendering anything. A small tree written as links serves most cases; others
 * build their own where the shown branch, a greeting or great depth matters.
 */
import { treeSnapshot } from "@riziro/shared/conversations";
import { expect, test } from "vitest";
import { layoutConversationTree, turnAfterKey } from "./tree-layout";
import { isCanvasView, keptInSight, zoomed } from "../../canvas/canvas-view";
import { buildConversationTurns, pathToTurn } from "./turns";

/** "parent>child" in the order of writing; the ids of questions begin with "q". */
function treeOf(links: string[], activePath = "") {
  // The position in the list becomes the creation time, so a link written later is a newer
  // message.
  const messages = links.map((link, createdAt) => {
    // "q1>a1" becomes ["a1", "q1"], while a lone "q1" has no second part and gets null as its
    // parent.
    const [id, parentId = null] = link.split(">").reverse() as [string, string?];
    return [id, { id, parentId, createdAt, role: id.startsWith("q") ? "user" : "assistant" }] as const;
  });
  return treeSnapshot(new Map(messages), activePath.split(" "));
}

// q1 was answered twice, and each answer has its own next question; q5 is an edit of q1.
const links = ["q1", "q1>a1", "q1>b1", "b1>q2", "q2>a2", "a1>q3", "a2>q4", "q5"];
/**
 * The shown branch stops at a2, so q4 is a later question that is not active.
 */
const tree = treeOf(links, "q1 b1 q2 a2");
const turns = buildConversationTurns(tree);

test("turns are numbered branch by branch, and the older next question keeps the lane", () => {
  expect(
    turns.map((each) => [each.userId, each.lane, each.descendantIds.join(), each.isActive, each.isActiveTail]),
  ).toEqual([
    ["q1", 0, "a1,b1", true, false],
    ["q2", 0, "a2", true, true],
    ["q4", 0, "", false, false],
    ["q3", 1, "", false, false],
    ["q5", 1, "", false, false],
  ]);
});

test("a conversation that begins with a greeting has its first turns below it", () => {
  // a3 is a second beginning that no question follows, so it must yield no turn. The greeting a1
  // belongs to no turn either, but stays on the path.
  const greeted = treeOf(["a1", "a1>q1", "q1>a2", "a1>q2", "a3"], "a1 q2");
  const [first, edited, ...others] = buildConversationTurns(greeted);
  expect([first, edited]).toMatchObject([
    { userId: "q1", descendantIds: ["a2"], parentUserId: undefined },
    { userId: "q2", isActiveTail: true },
  ]);
  expect(others).toEqual([]);
  expect(pathToTurn(greeted, first!)).toEqual(["a1", "q1", "a2"]);
});

test.each([
  ["q1", "q1 b1"],
  ["q3", "q1 a1 q3"],
  ["q2", "q1 b1 q2 a2"],
])("the way to %s is %s", (id, path) => {
  // q3 has no answer, so its path ends at the question itself.
  const turn = turns.find(({ userId }) => userId === id)!;
  expect(pathToTurn(tree, turn).join(" ")).toBe(path);
});

test("the way to a turn ends at the answer that is shown, though there is a newer one", () => {
  // b1 is newer than a1, but the shown branch runs through a1.
  expect(pathToTurn(treeOf(links, "q1 a1 q3"), turns[0]!)).toEqual(["q1", "a1"]);
});

test("a turn stands in the middle above its children, and a collapsed one takes the room of one", () => {
  const places = (...collapsed: string[]) =>
    Object.fromEntries(layoutConversationTree(turns, new Set(collapsed)).nodes.map(({ turn, x }) => [turn.userId, x]));
  const { q1, q2, q3, q4, q5 } = places();
  // The ends q4, q3 and q5 stand at 66, 234 and 402. q2 has one child and stands right above it at
  // 66, and q1 comes to 150.
  expect([q1, q4, q5! - q3!]).toEqual([(q2! + q3!) / 2, q2, q3! - q2!]);
  // Collapsed, q1 counts as an end and takes the first place, so q5 moves up to the second.
  expect(places("q1")).toEqual({ q1: q2, q5: q3 });
});

test.each([
  ["q1", "ArrowDown", "q2"],
  ["q1", "End", "q4"],
  ["q1", "ArrowUp", "q1"],
  ["q1", "ArrowRight", "q5"],
  ["q3", "ArrowLeft", "q2"],
  ["q4", "Home", "q1"],
  ["q4", "a", undefined],
])("from %s, %s leads to %s", (from, key, to) => {
  const layout = layoutConversationTree(turns);
  const node = layout.nodes.find(({ turn }) => turn.userId === from)!;
  expect(turnAfterKey(layout, node, key)?.turn.userId).toBe(to);
});

test("a branch may be deeper than the stack", () => {
  // One chain of 30,000 questions: a walk that called itself for each level would overflow the
  // stack.
  const deep = treeOf(Array.from({ length: 30_000 }, (_, index) => (index ? `q${index - 1}>q${index}` : "q0")));
  const last = layoutConversationTree(buildConversationTurns(deep)).nodes.at(-1)!;
  expect(pathToTurn(deep, last.turn)).toHaveLength(30_000);
});

test("a view zooms around the pointer, and a stored one is believed only as far as it shows the tree", () => {
  // A factor of 8 is cut to the largest scale, 2. The pointer is 100 right of the drawing's
  // origin, which doubles to 200, hence 110 - 200 = -90.
  expect(zoomed({ scale: 1, x: 10, y: 0 }, 8, { x: 110, y: 50 })).toEqual({ scale: 2, x: -90, y: -50 });
  expect([null, 3, { scale: 1, x: 0 }, { scale: 1, x: 0, y: null }].some(isCanvasView)).toBe(false);
  const { scale, x, y } = keptInSight(
    { scale: 99, x: 1e6, y: -1e6 },
    { width: 300, height: 300 },
    { width: 500, height: 500 },
  );
  // The left edge still lies within the width of 500, and the lower edge, at y + 600, below the
  // top of the canvas.
  expect([scale, x < 500, y + 300 * scale > 0]).toEqual([2, true, true]);
});
