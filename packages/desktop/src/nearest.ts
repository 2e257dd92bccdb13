import type { Rectangle } from "./runtime";

/** The display with this point, or the one closest to it. */
export function nearest(areas: readonly Rectangle[], { x, y }: { x: number; y: number }): Rectangle | undefined {
  const distance = (area: Rectangle) =>
    Math.hypot(Math.max(area.x - x, 0, x - area.x - area.width), Math.max(area.y - y, 0, y - area.y - area.height));
  return areas.toSorted((one, other) => distance(one) - distance(other))[0];
}
