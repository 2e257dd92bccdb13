import type { Protocol } from "devtools-protocol";
import type { PagePlace } from "../page-size";

type Picture = Protocol.Page.ScreencastFrameEvent;

/**
 * Texts are exact, and come even faster so. Photos that move need less exact pictures, and a dense screen smaller ones:
 * nobody sees how sharp something is that moves, but everybody sees that it comes late.
 */
export type PictureManner = "exact" | "swift" | "coarse";

/** A page that has not moved for so long is at rest: the wheel turns, and pages change, in shorter steps. */
export const restMs = 150;
/** So long a page changes without a rest before it counts as a film. */
const filmMs = 500;
/** Letters of a picture for each of its points. Texts need a fifth of it, photos twice as much. */
const heavyLetters = 1;

export function picturesIn(manner: PictureManner, { width, height }: PagePlace) {
  if (manner === "exact") return { format: "png" as const };
  const size = manner === "coarse" && { maxWidth: width, maxHeight: height };
  return { format: "jpeg" as const, quality: 90, ...size };
}

/** Chooses the manner by what the page does. */
export function followPageMovement() {
  let movedAt = -Infinity;
  let changingSince: number | undefined;
  let scrolled = 0;
  let isHeavy = false;
  const isMoving = () => performance.now() - movedAt < restMs;

  return {
    isMoving,
    /** What the wheel moves may be a part of the page. */
    turned: () => void (movedAt = performance.now()),
    rested: () => void (changingSince = undefined),
    mannerAfter({ data, metadata }: Picture, manner: PictureManner, place: PagePlace): PictureManner {
      const points = place.width * place.height * place.density ** 2;
      if (manner === "exact") isHeavy = data.length > points * heavyLetters;
      if (metadata.scrollOffsetY !== scrolled) movedAt = performance.now();
      scrolled = metadata.scrollOffsetY;
      changingSince ??= performance.now();
      if (isMoving() && place.density > 1) return "coarse";
      return isHeavy && (isMoving() || performance.now() - changingSince > filmMs) ? "swift" : "exact";
    },
  };
}
