/*
 * Checks which sources are refused before drawing, and how a mark left by an unfinished drawing is
 * read.
 */
import { expect, test } from "vitest";
import { mayTakeLong, refusalOf, whileDrawing } from "./diagram-limits";

test.each([
  ['flowchart LR\nA@{ "img": "/a.png" }', "图表里不能加载图片"],
  ['sequenceDiagram\n  properties A: {"icon": "/a"}', "图表里不能加载图片"],
  ["block-beta\nspace:99999999", "格子太多"],
  ["block-beta\ncolumns 3\na:2 b", undefined],
  ["flowchart LR\nA@{ shape: rect } --> img", undefined],
])("%j", (source, refusal) => expect(refusalOf(source)).toBe(refusal));

test("a diagram whose drawing never ended waits to be asked for", async () => {
  void whileDrawing("endless", () => new Promise(() => {}));
  // Its mark is in storage but does not count while it is the latest drawing begun; `short` then
  // takes that place.
  expect(mayTakeLong("endless")).toBe(false);
  await whileDrawing("short", async () => {});
  expect([mayTakeLong("endless"), mayTakeLong("short")]).toEqual([true, false]);
});
