interface Stretch {
  top: number;
  bottom: number;
}

/**
 * Which page the reader is at: the one of which most is in sight, and of several the first. The one they were at stays it
 * while all of it is there: whoever has gone to the last one is there, though it cannot come up to the top.
 */
export function pageInSight(pages: readonly Stretch[], room: Stretch, current = -1): number {
  const shares = pages.map(({ top, bottom }) => {
    const seen = Math.min(bottom, room.bottom) - Math.max(top, room.top);
    // Parts of a point are no difference.
    return Math.round((100 * seen) / (bottom - top));
  });
  return shares[current] === 100 ? current : Math.max(0, shares.indexOf(Math.max(...shares)));
}
