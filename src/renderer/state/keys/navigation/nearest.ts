/*
 * Chooses where to go from one rectangle in one of four directions, by comparing the centres of
 * the rectangles. It works on ids and plain numbers alone, so callers measure their elements first
 * and map the result back by its id.
 */
import type { Direction } from "./navigation-commands";

export interface Place<Id> {
  id: Id;
  rect: Pick<DOMRect, "left" | "top" | "width" | "height">;
}

/** What lies nearest in a direction, where a step aside counts three times as much as one ahead. */
export function findNearestInDirection<Id>(
  origin: Place<Id>,
  candidates: readonly Place<Id>[],
  direction: Direction,
): Place<Id> | undefined {
  const from = centreOf(origin);
  const isSideways = direction === "left" || direction === "right";
  const sign = direction === "right" || direction === "next" ? 1 : -1;
  let nearest: Place<Id> | undefined;
  let leastDistance = Infinity;
  for (const candidate of candidates) {
    // Callers may pass the origin among the candidates; it is known by its id.
    if (candidate.id === origin.id) continue;
    const { x, y } = centreOf(candidate);
    const [ahead, aside] = isSideways ? [x - from.x, y - from.y] : [y - from.y, x - from.x];
    const distance = Math.abs(ahead) + 3 * Math.abs(aside);
    // A centre level with the origin is not ahead. Of two equal distances the earlier candidate
    // stays.
    if (ahead * sign <= 0 || distance >= leastDistance) continue;
    nearest = candidate;
    leastDistance = distance;
  }
  return nearest;
}

function centreOf({ rect }: Place<unknown>): { x: number; y: number } {
  return { x: rect.left + rect.width / 2, y: rect.top + rect.height / 2 };
}
