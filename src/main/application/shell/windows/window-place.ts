import { movedInto, type DesktopWindow, type Rectangle, type WindowState } from "@riziro/desktop";
import type { SavedWindowState } from "@riziro/shared/settings";

const MINIMUM_WINDOW_SIZE = { width: 800, height: 600 };
const FIRST_WINDOW_SIZE = { width: 1400, height: 900 };
/** So much of a window stays on its display that it can be taken hold of. */
const REACHABLE_PIXELS = 120;
/** The system's frame lies around the bounds, and its title bar must not end up above the display. */
const FRAME_PIXELS = 40;
const UNKNOWN_DISPLAY = { x: 0, y: 0, width: 1920, height: 1080 };
/** Far enough from the window beside it that both can be seen. */
const WINDOW_OFFSET = 40;

/** Bounds for a window that comes back: the saved ones, brought back when their display is gone or has become smaller. */
export function restoredBounds(
  saved: unknown,
  workAreas: readonly Rectangle[],
  firstSize = FIRST_WINDOW_SIZE,
): Rectangle {
  const primary = workAreas[0] ?? UNKNOWN_DISPLAY;
  if (!isSavedPlace(saved)) return centredIn(primary, firstSize);
  const bounds = boundsOf(saved);
  const area = workAreas.length === 0 ? primary : areaUnder(bounds, workAreas);
  return area ? reachableIn(area, bounds) : centredIn(primary, bounds);
}

/** Bounds for a window that comes out of another one: a little aside, and rather smaller than beyond the display. */
export function boundsBeside(source: Rectangle, workAreas: readonly Rectangle[]): Rectangle {
  const area = areaUnder(source, workAreas) ?? workAreas[0];
  const x = source.x + WINDOW_OFFSET;
  const y = source.y + WINDOW_OFFSET;
  if (!area) return { ...source, x, y };
  const right = area.x + area.width;
  const bottom = area.y + area.height;
  const width = Math.max(Math.min(source.width, right - x), MINIMUM_WINDOW_SIZE.width);
  const height = Math.max(Math.min(source.height, bottom - y), MINIMUM_WINDOW_SIZE.height);
  const belowFrame = { ...area, y: area.y + FRAME_PIXELS, height: area.height - FRAME_PIXELS };
  return movedInto(belowFrame, { x, y, width, height });
}

/** Of the display that the window stands on. */
export const workAreaAround = ({ state }: DesktopWindow, workAreas: readonly Rectangle[]): Rectangle =>
  areaUnder(state.normalBounds, workAreas) ?? workAreas[0] ?? UNKNOWN_DISPLAY;

export function hasLostDisplay(saved: unknown, workAreas: readonly Rectangle[]): boolean {
  return isSavedPlace(saved) && workAreas.length > 0 && !areaUnder(boundsOf(saved), workAreas);
}

function boundsOf({ x, y, width, height }: SavedWindowState): Rectangle {
  return {
    x,
    y,
    width: Math.max(width, MINIMUM_WINDOW_SIZE.width),
    height: Math.max(height, MINIMUM_WINDOW_SIZE.height),
  };
}

function areaUnder({ x, y, width, height }: Rectangle, workAreas: readonly Rectangle[]): Rectangle | undefined {
  return workAreas.find((area) => contains(area, { x: x + width / 2, y: y + height / 2 }));
}

/** The bounds are the normal ones, also while the window is maximised. */
export function placeToSave(state: WindowState): SavedWindowState {
  const { x, y, width, height } = state.normalBounds;
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.round(width),
    height: Math.round(height),
    isMaximized: state.isMaximized,
    isFullScreen: state.isFullScreen,
  };
}

export function isSavedPlace(value: unknown): value is SavedWindowState {
  if (typeof value !== "object" || value === null) return false;
  const place = value as Record<string, unknown>;
  return ["x", "y", "width", "height"].every((key) => Number.isFinite(place[key]));
}

function contains(area: Rectangle, point: { x: number; y: number }): boolean {
  return point.x >= area.x && point.x < area.x + area.width && point.y >= area.y && point.y < area.y + area.height;
}

/** The title bar is at the top, so the top edge never leaves the area; to the sides a window may hang over. */
function reachableIn(area: Rectangle, bounds: Rectangle): Rectangle {
  const width = Math.min(bounds.width, area.width);
  const height = Math.min(bounds.height, area.height);
  return {
    x: between(area.x + REACHABLE_PIXELS - width, bounds.x, area.x + area.width - REACHABLE_PIXELS),
    y: between(area.y, bounds.y, area.y + area.height - REACHABLE_PIXELS),
    width,
    height,
  };
}

function centredIn(area: Rectangle, size: { width: number; height: number }): Rectangle {
  const width = Math.min(size.width, area.width);
  const height = Math.min(size.height, area.height - 2 * FRAME_PIXELS);
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + (area.height - height) / 2),
    width,
    height,
  };
}

const between = (least: number, value: number, most: number) => Math.max(least, Math.min(value, most));
