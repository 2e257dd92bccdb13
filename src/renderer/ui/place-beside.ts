/**
 * Computes the left and top of a box beside an anchor, treating both directions alike as a start,
 * a length and an end along one axis. It picks the side on that axis, centres the box on the
 * other, and then holds both results inside the room.
 */
export type Side = "top" | "bottom" | "left" | "right";

interface Size {
  width: number;
  height: number;
}

const gap = 6;
const margin = 8;

/** Where a box stands beside an element: on the wanted side, or the opposite one when that lacks the room. */
export function placeBeside(anchor: Size & { left: number; top: number }, box: Size, room: Size, side: Side) {
  const isVertical = side === "top" || side === "bottom";
  const [start, length, size, end] = isVertical
    ? [anchor.top, anchor.height, box.height, room.height]
    : [anchor.left, anchor.width, box.width, room.width];
  const before = start - gap - size;
  const after = start + length + gap;
  const fitsBefore = before >= margin;
  const fitsAfter = after + size <= end - margin;
  // When neither side has the room, the wanted one stays.
  const isBefore = side === "top" || side === "left" ? fitsBefore || !fitsAfter : !fitsAfter && fitsBefore;
  const along = isBefore ? before : after;

  // The margin at the start wins over the one at the end, so a box larger than the room begins at
  // 8.
  const within = (place: number, size: number, end: number) =>
    Math.round(Math.max(margin, Math.min(place, end - margin - size)));
  const left = isVertical ? anchor.left + (anchor.width - box.width) / 2 : along;
  const top = isVertical ? along : anchor.top + (anchor.height - box.height) / 2;
  return { left: within(left, box.width, room.width), top: within(top, box.height, room.height) };
}
