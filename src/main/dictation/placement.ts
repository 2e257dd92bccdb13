import type { Rectangle } from "@riziro/desktop";
import type { VoiceDictationSettings } from "@riziro/shared/settings";

type Place = NonNullable<VoiceDictationSettings["windowPosition"]>;

const SIZE = { width: 420, height: 220 };
/** In the middle, and high enough to leave the text below it in sight. */
const USUAL = { relativeX: 0.5, relativeY: 0.28 };
/** Below the top of the window: what lies under its header decides on which display it is. */
const HEADER = 48;

export function placeIn(area: Rectangle, saved: Partial<Place> | undefined): Rectangle {
  const [across, down] = saved
    ? [share(saved.relativeX, USUAL.relativeX), share(saved.relativeY, USUAL.relativeY)]
    : [USUAL.relativeX, undefined];
  const x = Math.round(area.x + across * (area.width - SIZE.width));
  const y = Math.round(area.y + (down === undefined ? area.height * USUAL.relativeY : down * room(area, SIZE)));
  // On a display smaller than the window its top left corner is what must be seen.
  return { ...SIZE, x: Math.max(area.x, x), y: Math.max(area.y, Math.min(y, area.y + room(area, SIZE))) };
}

/** Where a window stands, so that it finds its place again on a display of another size. */
export function placeOf(window: Rectangle, areas: readonly Rectangle[]): Place | undefined {
  const point = { x: window.x + window.width / 2, y: window.y + HEADER };
  const distance = ({ x, y, width, height }: Rectangle) =>
    Math.hypot(Math.max(x - point.x, 0, point.x - x - width), Math.max(y - point.y, 0, point.y - y - height));
  const area = areas.toSorted((one, other) => distance(one) - distance(other))[0];
  if (!area) return undefined;
  const [across, down] = [area.width - window.width, room(area, window)];
  return {
    x: window.x,
    y: window.y,
    relativeX: across > 0 ? share((window.x - area.x) / across, 0) : USUAL.relativeX,
    relativeY: down > 0 ? share((window.y - area.y) / down, 0) : USUAL.relativeY,
  };
}

const room = (area: Rectangle, { height }: { height: number }) => area.height - height;
const share = (value: unknown, usual: number) =>
  typeof value === "number" && Number.isFinite(value) ? Math.min(Math.max(value, 0), 1) : usual;
