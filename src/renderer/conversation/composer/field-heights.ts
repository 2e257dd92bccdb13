import { useCallback, useSyncExternalStore, type CSSProperties } from "react";
import { useCompactHeights } from "../../state/settings/compact-heights";

/** In a low window the field for writing leaves more room to the messages. */
export function useFieldHeights(): CSSProperties | undefined {
  const heights = useCompactHeights();
  const query = `(max-height: ${heights.inputCompactViewportHeight}px)`;
  const subscribe = useCallback(
    (onChange: () => void) => {
      const media = matchMedia(query);
      media.addEventListener("change", onChange);
      return () => media.removeEventListener("change", onChange);
    },
    [query],
  );
  const isLow = useSyncExternalStore(subscribe, () => matchMedia(query).matches);
  const { inputCompactMinHeight: minHeight, inputCompactMaxHeight: maxHeight } = heights;
  return isLow ? { minHeight, maxHeight: Math.max(minHeight, maxHeight) } : undefined;
}
