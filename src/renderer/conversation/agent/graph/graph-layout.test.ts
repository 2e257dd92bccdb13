/*
 * Tests the layout with small graphs written as words, which graphOf turns into nodes. Positions
 * are compared as columns and rows and not as pixels: "b10" is task b in column 1, row 0.
 */
import type { TaskGraph, TaskGraphNode } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { CARD, collectTaskGraphEdges, describeTaskForAgent, layoutTaskGraph } from "./graph-layout";

/** "b<a,x" waits for a and x; "c/a" was forked from a. */
function graphOf(words: string): TaskGraph {
  const tasks = words.split(" ").map((word, index): TaskGraphNode => {
    // "b<a,x" gives b, "a,x" and no fork; a missing group takes its default.
    const [, id = "", dependencies = "", forkFrom] = /^(\w+)(?:<([\w,]+))?(?:\/(\w+))?$/.exec(word)!;
    // The index serves as both times, so a later word is also the newer one when chains of equal
    // length compete.
    return {
      id,
      subject: `任务${id}`,
      description: "",
      status: "pending",
      dependedBy: [],
      artifact: [],
      reviewStatus: "none",
      dependsOn: dependencies.split(",").filter(Boolean),
      createdAt: index,
      updatedAt: index,
      ...(forkFrom && { forkFrom }),
    };
  });
  return { nodes: Object.fromEntries(tasks.map((task) => [task.id, task])), edges: [], forkEdges: [], updatedAt: 0 };
}
/**
 * 24 is the margin and 56 the gap on the main line: x = 296 gives 272 / 272, column 1.
 */
const column = (x: number) => Math.round((x - 24) / (CARD.width + 56));

// The second case is a ring, where no task is without a parent and each is tried as a start. In
// the third, x does not exist, so c lands in the lane. The last has no links, hence no main line
// and three columns.
test.each([
  ["a b<a c<b d<a e/b", "abc", "a00 b10 c20 d01 e11"],
  ["a<c b<a c<b", "abc", "a00 b10 c20"],
  ["a b<a c<x", "ab", "a00 b10 c02"],
  ["a/b b", "b", "b00 a01"],
  ["b a c d", "", "b00 a10 c20 d01"],
])("%s has the main line %s", (words, mainline, places) => {
  const layout = layoutTaskGraph(graphOf(words));
  expect(layout.mainline.join("")).toBe(mainline);
  // Whatever stands below the lane's heading counts as row 2; other rows are 92 + 20 = 112 apart.
  const rowOf = (y: number) => (layout.unlinkedLane && y > layout.unlinkedLane.y ? 2 : Math.round((y - 24) / 112));
  expect(layout.positions.map(({ id, x, y }) => `${id}${column(x)}${rowOf(y)}`).join(" ")).toBe(places);
});

// Columns are the root of 1.8 times the count, rounded up: 4 gives 2.68 and so 3, 9 gives 4.02 and
// so 5. A single task would have 2 but fills one.
test.each([
  [1, 1],
  [4, 3],
  [9, 5],
])("%i tasks without a link stand in %i columns", (count, columns) => {
  const words = ["a", "b<a", ...Array.from({ length: count }, (_, index) => `u${index}`)].join(" ");
  const { positions, unlinkedLane } = layoutTaskGraph(graphOf(words));
  expect(unlinkedLane?.count).toBe(count);
  // a and b form the main line and are placed first, so slice(2) leaves the unlinked ones.
  expect(new Set(positions.slice(2).map(({ x }) => x)).size).toBe(columns);
});

// There are 2^58 ways from t0 to t59, so this ends only because each task's best chain is
// remembered.
test("a plan in which everything depends on everything before it is laid out at once", () => {
  const names = Array.from({ length: 60 }, (_, index) => `t${index}`);
  const words = names.map((name, index) => (index > 0 ? `${name}<${names.slice(0, index).join(",")}` : name));
  expect(layoutTaskGraph(graphOf(words.join(" "))).mainline).toHaveLength(60);
});

test("links are drawn once, and none leads nowhere", () => {
  // The links of b to itself and to the missing task drop out.
  const graph = graphOf("a b<a,gone,b");
  // In `edges`, `from` is the one that waits, so this repeats b's own link to a; the fork differs
  // in isFork and stays.
  const doubled = { ...graph, edges: [{ from: "b", to: "a" }], forkEdges: [{ from: "a", to: "b" }] };
  expect(collectTaskGraphEdges(doubled)).toEqual([
    { from: "a", to: "b", isFork: false },
    { from: "a", to: "b", isFork: true },
  ]);
});

test("the agent is told what the task hangs together with", () => {
  // x is not in the graph, so it is named by its id and not by a subject.
  const graph = graphOf("a b<a,x/a");
  const task = { ...graph.nodes.b!, dependedBy: ["a"], forkReason: "太慢", artifact: ["a.md", "b.md"] };
  expect(describeTaskForAgent(task, graph)).toBe(
    [
      "[用户正在查看任务图中的 Task b：任务b（当前状态：pending）]",
      "[该 Task 依赖：任务a, x]",
      "[该 Task 被依赖：任务a]",
      "[该 Task 分叉自：任务a（原因：太慢）]",
      "[已产出文件：a.md, b.md]",
    ].join("\n"),
  );
});
