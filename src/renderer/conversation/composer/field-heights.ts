import type { CSSProperties } from "react";
import { useMedia } from "../../lib/use-media";
import { useCompactHeights } from "../../state/settings/compact-heights";

/** In a low window the field for writing leaves more room to the messages. */
export function useFieldHeights(): CSSProperties | undefined {
  const heights = useCompactHeights();
  const isLow = useMedia(`(max-height: ${heights.inputCompactViewportHeight}px)`);
  const { inputCompactMinHeight: minHeight, inputCompactMaxHeight: maxHeight } = heights;
  return isLow ? { minHeight, maxHeight: Math.max(minHeight, maxHeight) } : undefined;
}
