/** A picture scaled about its top left corner, then moved. */
export interface Zoom {
  scale: number;
  x: number;
  y: number;
}

export const noZoom: Zoom = { scale: 1, x: 0, y: 0 };

export function wheelFactor({ deltaY, deltaMode }: Pick<WheelEvent, "deltaY" | "deltaMode">): number {
  const pixels = deltaY * ([1, 33, 400][deltaMode] ?? 1);
  return 1 - Math.sign(pixels) * Math.min(0.12, Math.abs((0.085 * pixels) / 128));
}

/** What lies at `point`, counted from the picture's corner as it is shown, stays in its place. */
export function zoomedAt(shown: Zoom, factor: number, point: { x: number; y: number }): Zoom {
  const scale = Math.min(5, Math.max(0.5, shown.scale * factor));
  const growth = scale / shown.scale - 1;
  return { scale, x: shown.x - point.x * growth, y: shown.y - point.y * growth };
}

/** One frame of the way; `target` itself once the rest could not be seen. */
export function easedTowards(shown: Zoom, target: Zoom): Zoom {
  const [scale, x, y] = [target.scale - shown.scale, target.x - shown.x, target.y - shown.y];
  if (Math.abs(scale) < 0.0005 && Math.abs(x) < 0.5 && Math.abs(y) < 0.5) return target;
  return { scale: shown.scale + scale * 0.35, x: shown.x + x * 0.35, y: shown.y + y * 0.35 };
}
