/**
 * Turns pointer strokes into filled shapes and paints them into a PNG data URL. The points of a
 * stroke are smoothed, each gets a radius from its pressure, and the two sides are joined by round
 * caps into one closed path. The bounds of all strokes set the size of the canvas and shift the
 * ink into it.
 */
interface InkPoint {
  x: number;
  y: number;
  /** As the pointer reports it, 0 to 1. */
  pressure: number;
}

export interface InkStroke {
  points: InkPoint[];
  /** Its nominal width in pixels. */
  size: number;
}

interface InkOptions {
  scale?: number;
  padding?: number;
  background?: string;
  color?: string;
  /** Widens every stroke. */
  weight?: number;
}

export function inkStrokeRadius(pressure: number, size: number): number {
  // Runs from just above 0.35 to 1.25 times the size. A pressure of 0 counts as 0.45, so that the
  // ink does not vanish.
  return size * (0.35 + 0.9 * (pressure > 0 ? Math.min(pressure, 1) : 0.45));
}

/** Cuts the corners, once in each round. */
export function smoothStroke(points: readonly InkPoint[], rounds = 2): readonly InkPoint[] {
  // Fewer than three points have no corner to cut; this also ends the recursion.
  if (points.length < 3 || rounds <= 0) return points;
  const between = (a: InkPoint, b: InkPoint, part: number): InkPoint => ({
    x: a.x + (b.x - a.x) * part,
    y: a.y + (b.y - a.y) * part,
    pressure: a.pressure + (b.pressure - a.pressure) * part,
  });
  // Each segment gives way to its points at one and three quarters, so n points become 2n with the
  // ends.
  const cut = points.slice(1).flatMap((point, place) => {
    const before = points[place]!;
    return [between(before, point, 1 / 4), between(before, point, 3 / 4)];
  });
  // The ends are put back, or the stroke would shrink with each round.
  return smoothStroke([points[0]!, ...cut, points.at(-1)!], rounds - 1);
}

/** The closed outline of a stroke that is as wide as the pen was pressed, with round ends. */
export function buildStrokeOutline(points: readonly InkPoint[], size: number): Path2D {
  const outline = new Path2D();
  const smooth = smoothStroke(points);
  const [first, last] = [smooth[0], smooth.at(-1)];
  if (!first || !last) return outline;
  // A single point has no direction to build sides from, so it becomes a dot.
  if (smooth.length === 1) {
    outline.arc(first.x, first.y, inkStrokeRadius(first.pressure, size), 0, Math.PI * 2);
    return outline;
  }
  const sides = smooth.map((point, place) => {
    const before = smooth[place - 1] ?? point;
    const after = smooth[place + 1] ?? point;
    // The direction is taken from both neighbours, or from the point itself at an end. If they
    // coincide the length is 0, and 1 avoids a division by zero.
    const length = Math.hypot(after.x - before.x, after.y - before.y) || 1;
    const radius = inkStrokeRadius(point.pressure, size);
    // The offset is at right angles to the direction: for a stroke to the right x is 0 and y is
    // the radius.
    const x = ((after.y - before.y) / length) * radius;
    const y = ((after.x - before.x) / length) * radius;
    return { left: { x: point.x - x, y: point.y + y }, right: { x: point.x + x, y: point.y - y } };
  });
  const cap = (around: InkPoint, from: { x: number; y: number }, to: { x: number; y: number }) => {
    const angle = ({ x, y }: { x: number; y: number }) => Math.atan2(y - around.y, x - around.x);
    // Counter-clockwise takes the arc around the outside: at the end of a stroke to the right it
    // goes from 90° through 0° to -90°.
    outline.arc(around.x, around.y, inkStrokeRadius(around.pressure, size), angle(from), angle(to), true);
  };
  outline.moveTo(sides[0]!.left.x, sides[0]!.left.y);
  for (const { left } of sides) outline.lineTo(left.x, left.y);
  cap(last, sides.at(-1)!.left, sides.at(-1)!.right);
  // Back along the other side in reverse, so that the outline is one loop and does not cross the
  // stroke.
  for (const { right } of sides.toReversed()) outline.lineTo(right.x, right.y);
  cap(first, sides[0]!.right, sides[0]!.left);
  outline.closePath();
  return outline;
}

/** The box that holds all strokes; nothing when there is no ink. */
export function strokeBounds(strokes: readonly InkStroke[], padding = 0) {
  const box = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  for (const { points, size } of strokes) {
    // Reckoned at full pressure for each point, so the box may be wider than the ink of a light
    // stroke.
    const reach = Math.max(0, inkStrokeRadius(1, size));
    for (const { x, y } of points) {
      box.left = Math.min(box.left, x - reach);
      box.top = Math.min(box.top, y - reach);
      box.right = Math.max(box.right, x + reach);
      box.bottom = Math.max(box.bottom, y + reach);
    }
  }
  // Still infinite when no stroke had a point.
  if (box.left === Infinity) return undefined;
  return {
    x: box.left - padding,
    y: box.top - padding,
    width: Math.max(1, box.right - box.left + padding * 2),
    height: Math.max(1, box.bottom - box.top + padding * 2),
  };
}

function renderStrokesToCanvas(
  strokes: readonly InkStroke[],
  { scale = 2, padding = 16, background = "#ffffff", color = "#111827", weight = 1 }: InkOptions = {},
): HTMLCanvasElement | undefined {
  const bounds = strokeBounds(strokes, padding);
  if (!bounds) return undefined;
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(bounds.width * scale));
  canvas.height = Math.max(1, Math.round(bounds.height * scale));
  const context = canvas.getContext("2d");
  if (!context) return undefined;
  context.fillStyle = background;
  context.fillRect(0, 0, canvas.width, canvas.height);
  // Set after the background, which is filled in canvas pixels. With scale 2 and bounds that begin
  // at 79, an x of 100 lands at 200 - 158 = 42.
  context.setTransform(scale, 0, 0, scale, -bounds.x * scale, -bounds.y * scale);
  context.fillStyle = color;
  for (const { points, size } of strokes) context.fill(buildStrokeOutline(points, size * weight));
  return canvas;
}

/**
 * Undefined when there is no ink or no 2D context.
 */
export const strokesToPngDataUrl = (strokes: readonly InkStroke[], options?: InkOptions): string | undefined =>
  renderStrokesToCanvas(strokes, options)?.toDataURL("image/png");

/** A pen, or a device that says it is a mouse and yet knows how hard it is pressed. */
export function isInkPointer({ pointerType, pressure }: Pick<PointerEvent, "pointerType" | "pressure">): boolean {
  if (pointerType === "pen") return true;
  // A mouse without a pressure sensor reports 0.5 while a button is held and 0 otherwise, so only
  // values clearly apart from both count as pressure.
  return pointerType === "mouse" && pressure > 0 && Math.abs(pressure - 0.5) > 0.02;
}
