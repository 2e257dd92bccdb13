/*
 * Gives stateAfter a previous state and one browser report per row and compares the whole result,
 * so a wrong change in any field fails.
 */
import { expect, test } from "vitest";
import type { WindowState } from "../../runtime";
import { stateAfter, unknownState } from "./window-state";

const normal: WindowState = { ...unknownState, normalBounds: { x: -5, y: 20, width: 800, height: 600 } };
const maximized: WindowState = { ...normal, isMaximized: true };
/**
 * All four values differ from the normal bounds, so a row fails if what a maximised, minimised or
 * full-screen window reports gets into normalBounds.
 */
const elsewhere = { left: 0, top: 0, width: 1920, height: 1080 };

test.each([
  [
    "a move",
    normal,
    { left: 7, top: 8, width: 9, height: 10, windowState: "normal" },
    { ...normal, normalBounds: { x: 7, y: 8, width: 9, height: 10 } },
  ],
  ["maximising keeps the normal bounds", normal, { ...elsewhere, windowState: "maximized" }, maximized],
  [
    "a minimised window stays what it was",
    maximized,
    { ...elsewhere, windowState: "minimized" },
    { ...maximized, isMinimized: true },
  ],
  [
    "full screen replaces maximised",
    maximized,
    { ...elsewhere, windowState: "fullscreen" },
    { ...normal, isFullScreen: true },
  ],
] as const)("%s", (_, before, reported, after) => expect(stateAfter(before, reported)).toEqual(after));
