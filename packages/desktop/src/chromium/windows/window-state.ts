/*
 * Turns the bounds that the browser reports into the state that the program keeps, and compares
 * two such states by value. States form a chain that starts at unknownState: each comes from the
 * one before plus a report, so what a report cannot tell is carried along. The arguments are left
 * unchanged.
 */
import type { Protocol } from "devtools-protocol";
import type { Rectangle, WindowState } from "../../runtime";

type Bounds = Protocol.Browser.Bounds;

export const unknownState: WindowState = {
  normalBounds: { x: 0, y: 0, width: 0, height: 0 },
  isMaximized: false,
  isMinimized: false,
  isFullScreen: false,
};

/** The state after the browser reported these bounds. Only a window in its normal state tells its normal bounds. */
export function stateAfter(previous: WindowState, reported: Bounds): WindowState {
  const { left, top, width, height, windowState } = reported;
  // A report without a windowState counts as not normal: the previous bounds stay and all three
  // flags become false.
  const isNormal = windowState === "normal";
  // Maximised and then minimised gives isMaximized and isMinimized both true; a report of normal
  // after that clears both.
  return {
    normalBounds: isNormal
      ? { x: left ?? 0, y: top ?? 0, width: width ?? 0, height: height ?? 0 }
      : previous.normalBounds,
    // A minimised window comes back as it was before.
    isMaximized: windowState === "maximized" || (windowState === "minimized" && previous.isMaximized),
    isMinimized: windowState === "minimized",
    isFullScreen: windowState === "fullscreen" || (windowState === "minimized" && previous.isFullScreen),
  };
}

export function isSameState(one: WindowState, other: WindowState): boolean {
  return (
    isSameRectangle(one.normalBounds, other.normalBounds) &&
    one.isMaximized === other.isMaximized &&
    one.isMinimized === other.isMinimized &&
    one.isFullScreen === other.isFullScreen
  );
}

function isSameRectangle(one: Rectangle, other: Rectangle): boolean {
  return one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height;
}
