/*
 * Draws the controls for a document on paper: a page number field when there are pages, then zoom
 * out, the scale, zoom in and fit to width. It keeps no state of its own. A click or a typed page
 * goes to a callback, and what is shown changes only when new props come in.
 */
import { MoveHorizontal, ZoomIn, ZoomOut } from "lucide-react";
import { IconButton } from "../../ui/icon-button";
import { NumberField } from "../../ui/number-field";

interface PaperToolsProps {
  /** What has no pages only has a scale. */
  pages?: { page: number; pageCount: number; goTo(page: number): void };
  /**
   * A factor, not a percentage: 1.25 is shown as 125%.
   */
  scale: number;
  fitsWidth: boolean;
  zoom(direction: "in" | "out"): void;
  fitWidth(): void;
}

/** Of every document that lies on pages of its own size. */
export function PaperTools({ pages, scale, fitsWidth, zoom, fitWidth }: PaperToolsProps) {
  return (
    <>
      {pages && (
        <NumberField
          aria-label="页码"
          value={pages.page}
          least={1}
          most={pages.pageCount}
          unit={`/ ${pages.pageCount}`}
          onChange={pages.goTo}
        />
      )}
      <IconButton size="small" label="缩小" icon={<ZoomOut />} onClick={() => zoom("out")} />
      <span className="w-10 text-center text-caption text-muted-foreground tabular-nums">
        {Math.round(scale * 100)}%
      </span>
      <IconButton size="small" label="放大" icon={<ZoomIn />} onClick={() => zoom("in")} />
      <IconButton size="small" label="适合宽度" aria-pressed={fitsWidth} icon={<MoveHorizontal />} onClick={fitWidth} />
    </>
  );
}
