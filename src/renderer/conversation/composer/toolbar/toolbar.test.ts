import { expect, test } from "vitest";
import { orderComposerTools } from "./tool-order";
import { computeToolbarOverflow } from "./toolbar-overflow";

const tools = ["model", "wide", "narrow", "last"].map((key) => ({ key, node: null, isCore: key === "model" }));
const widths = new Map(Object.entries({ model: 100, wide: 90, narrow: 30, last: 30 }));
const keysOf = (row: readonly { key: string }[]) => row.map(({ key }) => key).join(" ");

test.each([
  [0, "model wide narrow last", ""],
  [256, "model wide narrow last", ""],
  [255, "model wide", "narrow last"],
  [166, "model narrow", "wide last"],
  [20, "model", "wide narrow last"],
])("a row of %i pixels", (room, ...parts) => {
  const { visible, overflow } = computeToolbarOverflow(tools, widths, room);
  expect([visible, overflow].map(keysOf)).toEqual(parts);
});

test.each([
  [{ model: { visible: false }, wide: { visible: false } }, "model narrow last"],
  [{ model: { order: 2 }, last: { order: -1 }, wide: { order: NaN } }, "last wide model narrow"],
])("the preferences %j", (preferences, row) => expect(keysOf(orderComposerTools(tools, preferences))).toBe(row));
