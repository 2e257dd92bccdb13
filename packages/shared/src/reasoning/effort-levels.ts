/** How hard a model thinks, weakest first. */
export const EFFORT_LEVELS = ["off", "minimal", "low", "medium", "high", "xhigh", "max"] as const;

export type EffortLevel = (typeof EFFORT_LEVELS)[number];

/** What holds where neither a session, its preset nor the settings name a level. */
export const USUAL_EFFORT: EffortLevel = "high";

export const EFFORT_LEVEL_LABELS: Readonly<Record<EffortLevel, string>> = {
  off: "关闭",
  minimal: "极低",
  low: "低",
  medium: "中",
  high: "高",
  xhigh: "超高",
  max: "最大",
};

export function isEffortLevel(value: unknown): value is EffortLevel {
  return (EFFORT_LEVELS as readonly unknown[]).includes(value);
}

/** The offered level that comes nearest to a wish: the next stronger one, or the strongest when none is stronger. */
export function nearestLevel(offered: readonly EffortLevel[], wanted: EffortLevel): EffortLevel {
  const wantedStrength = EFFORT_LEVELS.indexOf(wanted);
  const strong = offered.find((level) => EFFORT_LEVELS.indexOf(level) >= wantedStrength);
  return strong ?? offered.at(-1) ?? wanted;
}
