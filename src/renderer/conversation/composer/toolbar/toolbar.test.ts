/*
 * Checks how tools are split between the row and the popover at given widths.
 */
import { expect, test } from "vitest";
import { computeToolbarOverflow } from "./toolbar-overflow";

const tools = ["model", "wide", "narrow", "last"].map((key) => ({ key, staysInRow: key === "model" }));
const widths = new Map(Object.entries({ model: 100, wide: 90, narrow: 30, last: 30 }));
const keysOf = (row: readonly { key: string }[]) => row.map(({ key }) => key).join(" ");

// All four need 100 + 90 + 30 + 30 and three gaps of 2, which is 256. At 166, `wide` would need
// 226 with the last button, while `narrow` needs just 166.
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
