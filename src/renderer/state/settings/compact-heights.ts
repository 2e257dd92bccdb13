import { useAppSetting } from "./app-settings";

/** Pixels. */
export const compactHeightLimits = {
  inputCompactViewportHeight: { standard: 600, least: 0, most: 4000 },
  inputCompactMinHeight: { standard: 32, least: 32, most: 400 },
  inputCompactMaxHeight: { standard: 140, least: 32, most: 800 },
};

/** How high a window may be in which the field for writing keeps small, and how high that field then is. */
export function useCompactHeights(): Record<keyof typeof compactHeightLimits, number> {
  return {
    inputCompactViewportHeight: within("inputCompactViewportHeight", useAppSetting("inputCompactViewportHeight")),
    inputCompactMinHeight: within("inputCompactMinHeight", useAppSetting("inputCompactMinHeight")),
    inputCompactMaxHeight: within("inputCompactMaxHeight", useAppSetting("inputCompactMaxHeight")),
  };
}

function within(key: keyof typeof compactHeightLimits, stored: unknown): number {
  const { standard, least, most } = compactHeightLimits[key];
  return typeof stored === "number" ? Math.min(most, Math.max(least, Math.round(stored))) : standard;
}
