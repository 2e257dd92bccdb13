/*
 * Checks that a straight line stays untouched and that a corner is rounded, skipping an unreadable
 * point.
 */
import { expect, test } from "vitest";
import { roundPolylineCorners } from "./polyline-corners";

test.each([
  ['<polyline points="0,0 4,0"/>', '<polyline points="0,0 4,0"/>'],
  ['<polyline id="a" points="0,0 4,0 x,1 4,30"/>', '<path id="a" d="M0,0 L2,0 Q4,0 4,2 L4,30"/>'],
])("%s", (svg, rounded) => expect(roundPolylineCorners(svg)).toBe(rounded));
