import { movedInto, nearest, type Rectangle } from "@riziro/desktop";
import type { VoiceDictationSettings } from "@riziro/shared/settings";

type Place = NonNullable<VoiceDictationSettings["windowPosition"]>;

export const WIDTH = 420;
/** In the middle, and high enough to leave the text below it in sight. */
const USUAL = { relativeX: 0.5, relativeY: 0.28 };
/** Below the top of the window: what lies under its header decides on which display it is. */
const HEADER = 48;

export function placeIn(area: Rectangle, saved: Partial<Place> | undefined, height: number): Rectangle {
  const [across, down] = saved
    ? [share(saved.relativeX, USUAL.relativeX), share(saved.relativeY, USUAL.relativeY)]
    : [USUAL.relativeX, undefined];
  const x = Math.round(area.x + across * (area.width - WIDTH));
  const y = Math.round(area.y + (down === undefined ? area.height * USUAL.relativeY : down * (area.height - height)));
  return movedInto(area, { x, y, width: WIDTH, height });
}

/** A window that grows at the lower edge moves up. */
export function insideOf(areas: readonly Rectangle[], window: Rectangle): Rectangle {
  const area = areaOf(window, areas);
  return area ? movedInto(area, window) : window;
}

const areaOf = ({ x, y, width }: Rectangle, areas: readonly Rectangle[]) =>
  nearest(areas, { x: x + width / 2, y: y + HEADER });

/** Where a window stands, so that it finds its place again on a display of another size. */
export function windowPlaceOf(window: Rectangle, areas: readonly Rectangle[]): Place | undefined {
  const area = areaOf(window, areas);
  if (!area) return undefined;
  const [across, down] = [area.width - window.width, area.height - window.height];
  return {
    x: window.x,
    y: window.y,
    relativeX: across > 0 ? share((window.x - area.x) / across, 0) : USUAL.relativeX,
    relativeY: down > 0 ? share((window.y - area.y) / down, 0) : USUAL.relativeY,
  };
}

const share = (value: unknown, usual: number) =>
  typeof value === "number" && Number.isFinite(value) ? Math.min(Math.max(value, 0), 1) : usual;
