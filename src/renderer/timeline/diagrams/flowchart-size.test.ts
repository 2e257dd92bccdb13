/*
 * Checks the estimate on small flowcharts; a name that occurs twice counts once.
 */
import { expect, test } from "vitest";
import { countDiagramNodes } from "./flowchart-size";

test.each([
  ["A --> B", 2],
  ["A --> B\nB -.- C\nC{是否}", 3],
  ["A[Start] --> B", 1],
])("%j has about %i nodes", (source, count) => expect(countDiagramNodes(source)).toBe(count));
