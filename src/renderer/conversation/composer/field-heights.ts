import { useCallback, useSyncExternalStore, type CSSProperties } from "react";
import { useAppSetting } from "../../state/settings/app-settings";

const pixels = (stored: unknown, fallback: number, least: number, most: number) =>
  typeof stored === "number" && Number.isFinite(stored)
    ? Math.min(most, Math.max(least, Math.round(stored)))
    : fallback;

/** In a low window the field for writing leaves more room to the messages. */
export function useFieldHeights(): CSSProperties | undefined {
  const viewportHeight = pixels(useAppSetting("inputCompactViewportHeight"), 600, 0, 4000);
  const minHeight = pixels(useAppSetting("inputCompactMinHeight"), 32, 32, 400);
  const maxHeight = pixels(useAppSetting("inputCompactMaxHeight"), 140, minHeight, 800);
  const query = `(max-height: ${viewportHeight}px)`;
  const subscribe = useCallback(
    (onChange: () => void) => {
      const media = matchMedia(query);
      media.addEventListener("change", onChange);
      return () => media.removeEventListener("change", onChange);
    },
    [query],
  );
  const isLow = useSyncExternalStore(subscribe, () => matchMedia(query).matches);
  return isLow ? { minHeight, maxHeight: Math.max(minHeight, maxHeight) } : undefined;
}
