/** Windows and the displays that they stand on. */
import type { Rectangle } from "./runtime";

/** The display with this point, or the one closest to it. */
export function nearest(areas: readonly Rectangle[], { x, y }: { x: number; y: number }): Rectangle | undefined {
  const distance = (area: Rectangle) =>
    Math.hypot(Math.max(area.x - x, 0, x - area.x - area.width), Math.max(area.y - y, 0, y - area.y - area.height));
  return areas.toSorted((one, other) => distance(one) - distance(other))[0];
}

/** Of a window larger than the display, the top left corner is what must be seen. */
export const movedInto = (area: Rectangle, window: Rectangle): Rectangle => ({
  ...window,
  x: Math.max(area.x, Math.min(window.x, area.x + area.width - window.width)),
  y: Math.max(area.y, Math.min(window.y, area.y + area.height - window.height)),
});
