interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

interface Room {
  width: number;
  height: number;
}

/** How far the first place lies from the window's corner, below tabs and headers. */
const fromCorner = 96;
const margin = 16;
const step = 16;
const gap = 4;

const isCovered = (one: Box, by: Box) =>
  one.left < by.left + by.width + gap &&
  one.left + one.width > by.left - gap &&
  one.top < by.top + by.height + gap &&
  one.top + one.height > by.top - gap;

export interface Place {
  top: number;
  right: number;
}

/**
 * The place nearest to the upper right corner where a box covers none of the controls, or the fewest. Where it stands
 * `now` it stays as long as no other place is better.
 */
export function findFreePlace(box: Room, room: Room, controls: readonly Box[], now?: Place): Place {
  const lastTop = Math.max(fromCorner, room.height - margin - box.height);
  const lastRight = Math.max(margin, room.width - margin - box.width);
  const places: (Place & { distance: number })[] = [];
  for (let top = margin; top <= lastTop; top += step) {
    for (let right = margin; right <= lastRight; right += step) {
      places.push({ top, right, distance: Math.abs(top - fromCorner) + Math.abs(right - fromCorner) });
    }
  }
  places.sort((a, b) => a.distance - b.distance);
  if (now && now.top <= lastTop && now.right <= lastRight) places.unshift({ ...now, distance: 0 });
  let best = { top: fromCorner, right: Math.min(fromCorner, lastRight) };
  let fewest = Infinity;
  for (const { top, right } of places) {
    const place = { ...box, top, left: room.width - right - box.width };
    const covered = controls.filter((control) => isCovered(control, place)).length;
    if (covered >= fewest) continue;
    [best, fewest] = [{ top, right }, covered];
    if (covered === 0) break;
  }
  return best;
}
