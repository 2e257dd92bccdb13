/** Which part of the tree the canvas shows: a point of the tree stands at `point * scale + (x, y)`. */
export interface TreeView {
  scale: number;
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

interface Point {
  x: number;
  y: number;
}

export const SMALLEST_SCALE = 0.3;
export const LARGEST_SCALE = 2;
/** So far from the edge of the canvas a turn is well in sight. */
const EDGE = 72;

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value));

export function isTreeView(stored: unknown): stored is TreeView {
  const { scale, x, y } = (stored ?? {}) as Partial<TreeView>;
  return [scale, x, y].every(Number.isFinite);
}

/** The tree can be pushed to the edge of the canvas, never out of it. */
export function keptInSight(view: TreeView, tree: Size, room: Size): TreeView {
  const scale = clamp(view.scale, SMALLEST_SCALE, LARGEST_SCALE);
  const within = (place: number, size: number, end: number) =>
    clamp(place, (2 * EDGE - size) * scale, end - EDGE * scale);
  return { scale, x: within(view.x, tree.width, room.width), y: within(view.y, tree.height, room.height) };
}

/** What lies under `fixed`, a point of the canvas, stays there. */
export function zoomed(view: TreeView, factor: number, fixed: Point): TreeView {
  const scale = clamp(view.scale * factor, SMALLEST_SCALE, LARGEST_SCALE);
  const ratio = scale / view.scale;
  return { scale, x: fixed.x - (fixed.x - view.x) * ratio, y: fixed.y - (fixed.y - view.y) * ratio };
}

/** All of a tree that fits; of a larger one as much as possible around the point. */
export function centredOn(point: Point, tree: Size, room: Size): TreeView {
  const centred = (place: number, size: number, end: number) => clamp(end / 2 - place, end - size, 0);
  return {
    scale: 1,
    x: tree.width <= room.width ? (room.width - tree.width) / 2 : centred(point.x, tree.width, room.width),
    y: tree.height <= room.height ? 0 : centred(point.y, tree.height, room.height),
  };
}

/** Moves as little as it takes to bring the point into sight. */
export function showing({ scale, x, y }: TreeView, point: Point, room: Size): TreeView {
  const moved = (shift: number, place: number, end: number) =>
    clamp(shift, EDGE - place * scale, end - EDGE - place * scale);
  return { scale, x: moved(x, point.x, room.width), y: moved(y, point.y, room.height) };
}
