/** Which part of a drawing its canvas shows: a point of the drawing stands at `point * scale + (x, y)`. */
export interface CanvasView {
  scale: number;
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface Point {
  x: number;
  y: number;
}

export const SMALLEST_SCALE = 0.3;
export const LARGEST_SCALE = 2;
/** So far from the edge of the canvas a point is well in sight. */
const EDGE = 72;

/** Smaller than this nobody reads it. */
const LEAST_OVERVIEW = 0.75;

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value));

export function isCanvasView(stored: unknown): stored is CanvasView {
  const { scale, x, y } = (stored ?? {}) as Partial<CanvasView>;
  return [scale, x, y].every(Number.isFinite);
}

/** The drawing can be pushed to the edge of the canvas, never out of it. */
export function keptInSight(view: CanvasView, drawing: Size, room: Size): CanvasView {
  const scale = clamp(view.scale, SMALLEST_SCALE, LARGEST_SCALE);
  const within = (place: number, size: number, end: number) =>
    clamp(place, (2 * EDGE - size) * scale, end - EDGE * scale);
  return { scale, x: within(view.x, drawing.width, room.width), y: within(view.y, drawing.height, room.height) };
}

/** What lies under `fixed`, a point of the canvas, stays there. */
export function zoomed(view: CanvasView, factor: number, fixed: Point): CanvasView {
  const scale = clamp(view.scale * factor, SMALLEST_SCALE, LARGEST_SCALE);
  const ratio = scale / view.scale;
  return { scale, x: fixed.x - (fixed.x - view.x) * ratio, y: fixed.y - (fixed.y - view.y) * ratio };
}

/** All of a drawing that fits; of a larger one as much as possible around the point. */
export function centredOn(point: Point, drawing: Size, room: Size): CanvasView {
  const centred = (place: number, size: number, end: number) => clamp(end / 2 - place, end - size, 0);
  return {
    scale: 1,
    x: drawing.width <= room.width ? (room.width - drawing.width) / 2 : centred(point.x, drawing.width, room.width),
    y: drawing.height <= room.height ? 0 : centred(point.y, drawing.height, room.height),
  };
}

/** All of a drawing that is a little too large, or else as much as fits around the point. */
export function overview(point: Point, drawing: Size, room: Size): CanvasView {
  const scale = Math.min(1, room.width / drawing.width, room.height / drawing.height);
  if (scale < LEAST_OVERVIEW) return centredOn(point, drawing, room);
  return { scale, x: (room.width - drawing.width * scale) / 2, y: 0 };
}

/** Moves as little as it takes to bring the point into sight. */
export function showing({ scale, x, y }: CanvasView, point: Point, room: Size): CanvasView {
  const moved = (shift: number, place: number, end: number) =>
    clamp(shift, EDGE - place * scale, end - EDGE - place * scale);
  return { scale, x: moved(x, point.x, room.width), y: moved(y, point.y, room.height) };
}
