/*
 * Checks the side and the position chosen for a box of 100 by 20 beside an element of 40 by 40.
 */
import { expect, test } from "vitest";
import { placeBeside, type Side } from "./place-beside";

const room = { width: 800, height: 600 };
const box = { width: 100, height: 20 };

// Above: 300 - 6 - 20 = 274, and centred 400 + (40 - 100) / 2 = 370. Near the right edge 750 is
// cut to 800 - 8 - 100 = 692.
test.each<[string, Side, { left: number; top: number }, { left: number; top: number }]>([
  ["stands centred above", "top", { left: 400, top: 300 }, { left: 370, top: 274 }],
  ["goes below when there is no room above", "top", { left: 400, top: 10 }, { left: 370, top: 56 }],
  ["stays inside the window", "top", { left: 780, top: 300 }, { left: 692, top: 274 }],
  ["stands centred to the right", "right", { left: 0, top: 300 }, { left: 46, top: 310 }],
  ["goes left when there is no room to the right", "right", { left: 760, top: 300 }, { left: 654, top: 310 }],
])("%s", (_, side, place, expected) => {
  expect(placeBeside({ ...place, width: 40, height: 40 }, box, room, side)).toEqual(expected);
});
