/**
 * Works out the card's place from plain sizes, without touching the page. No target puts it in the
 * middle, and one that covers at least 80 % of the window puts it low over the target. Otherwise
 * the sides are tried in order, a wanted one first, and the first with room wins. If none has
 * room, the first in the order is taken anyway, and clamping keeps the card in the window even
 * where it then covers the target.
 */
interface Size {
  width: number;
  height: number;
}
interface Box extends Size {
  left: number;
  top: number;
}
export type TourSide = "bottom" | "top" | "right" | "left";

const MARGIN = 16;
/** The frame around the target, and the way from it to the card. */
export const TOUR_HALO = 6;
const GAP = 12;

/**
 * If the card is too big for the window, most lies below MARGIN and the result is MARGIN, so its
 * upper left corner stays in view.
 */
const clamp = (value: number, most: number) => Math.max(MARGIN, Math.min(value, Math.max(MARGIN, most)));

/** Beside what the card speaks of, on the first side where it fits. */
export function placeTourCard(
  target: Box | null,
  card: Size,
  wanted: TourSide | "auto",
  viewport: Size,
): { left: number; top: number; placement: TourSide } {
  // The largest top and left that leave the card whole with its margin: 800 - 200 - 16 = 584 and
  // 1000 - 300 - 16 = 684.
  const lowest = viewport.height - card.height - MARGIN;
  const rightmost = viewport.width - card.width - MARGIN;
  const centre = (viewport.width - card.width) / 2;
  if (!target) {
    const top = Math.max(MARGIN, (viewport.height - card.height) / 2);
    return { left: Math.max(MARGIN, centre), top, placement: "bottom" };
  }
  if (target.width * target.height >= 0.8 * viewport.width * viewport.height) {
    return { left: clamp(centre, rightmost), top: clamp(lowest - MARGIN, lowest), placement: "bottom" };
  }

  const left = target.left - TOUR_HALO;
  const top = target.top - TOUR_HALO;
  const right = target.left + target.width + TOUR_HALO;
  const bottom = target.top + target.height + TOUR_HALO;
  const besideX = (left + right - card.width) / 2;
  const besideY = (top + bottom - card.height) / 2;
  const sides: Record<TourSide, { fits: boolean; left: number; top: number }> = {
    bottom: { fits: bottom + GAP <= lowest, left: besideX, top: bottom + GAP },
    top: { fits: top - GAP - card.height >= MARGIN, left: besideX, top: top - GAP - card.height },
    right: { fits: right + GAP <= rightmost, left: right + GAP, top: besideY },
    left: { fits: left - GAP - card.width >= MARGIN, left: left - GAP - card.width, top: besideY },
  };
  const order: TourSide[] = ["bottom", "top", "right", "left"];
  // The wanted side is now listed twice. The second entry changes nothing, as it fits exactly when
  // the first does.
  if (wanted !== "auto") order.unshift(wanted);
  const placement = order.find((side) => sides[side].fits) ?? order[0]!;
  const place = sides[placement];
  // A side is chosen by its own direction alone, so the other axis may still stick out. A target
  // at left 4 and 40 wide gives (-2 + 50 - 300) / 2 = -126, which becomes 16.
  return { left: clamp(place.left, rightmost), top: clamp(place.top, lowest), placement };
}
