/*
 * Draws the zoom buttons and the current scale in the corner of a canvas. It holds no scale
 * itself: a click reports a factor, and a button is disabled once the scale has reached its limit.
 */
import { ZoomIn, ZoomOut } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "../../ui/icon-button";
import { LARGEST_SCALE, SMALLEST_SCALE } from "./canvas-view";

/**
 * Steps multiply, so one in and one out cancel: 1 becomes 1.25, then 1 again.
 */
export const ZOOM_STEP = 1.25;

interface ZoomControlsProps {
  scale: number;
  /**
   * Gets a factor to multiply the scale by, not the new scale.
   */
  onZoom(factor: number): void;
  /** Further buttons for the view. */
  children?: ReactNode;
}

export function ZoomControls({ scale, onZoom, children }: ZoomControlsProps) {
  return (
    <div className="absolute right-3 bottom-3 flex items-center rounded-lg bg-popover p-0.5 shadow-floating">
      <IconButton
        label="缩小"
        tooltip="缩小（-）"
        icon={<ZoomOut />}
        disabled={scale <= SMALLEST_SCALE}
        onClick={() => onZoom(1 / ZOOM_STEP)}
      />
      <output aria-label="缩放比例" className="w-10 text-center text-caption text-muted-foreground tabular-nums">
        {Math.round(scale * 100)}%
      </output>
      <IconButton
        label="放大"
        tooltip="放大（+）"
        icon={<ZoomIn />}
        disabled={scale >= LARGEST_SCALE}
        onClick={() => onZoom(ZOOM_STEP)}
      />
      {children}
    </div>
  );
}
