import type { SplitSide } from "./split-groups";

export const narrowestPane = 360;
/** The line between two panes. */
export const paneGap = 1;

/** How much of the room the right pane gets: as much as is wanted, while both panes can still be used. */
export function splitRatio(containerWidth: number, wanted: number, gap = paneGap): number {
  const usable = Math.max(1, containerWidth - gap);
  const least = Math.min(narrowestPane / usable, 0.5);
  return Math.max(least, Math.min(wanted, 1 - least));
}

interface PaneSlideInput {
  containerWidth: number;
  /** From the container's left edge. */
  pointerX: number;
  leftPaneWidth: number;
  rightPaneWidth: number;
  gap?: number;
}

/** How far a pane that is as narrow as can be is pushed out of the room. Null while the divider only divides. */
export function computePaneSlide({ containerWidth, pointerX, gap = paneGap, ...panes }: PaneSlideInput) {
  const { leftPaneWidth, rightPaneWidth } = panes;
  if (containerWidth <= gap || leftPaneWidth <= 0 || rightPaneWidth <= 0) return null;
  const narrowest = splitRatio(containerWidth, 0, gap) * (containerWidth - gap) + 0.5;
  const slideOf = (side: SplitSide, paneWidth: number, pushed: number) => {
    if (pushed <= 0 || paneWidth > narrowest) return null;
    const slide = Math.min(paneWidth, pushed);
    return { side, slide, paneWidth, progress: slide / paneWidth };
  };
  return (
    slideOf("left", leftPaneWidth, leftPaneWidth - (pointerX - gap / 2)) ??
    slideOf("right", rightPaneWidth, pointerX + gap / 2 - (containerWidth - rightPaneWidth))
  );
}
