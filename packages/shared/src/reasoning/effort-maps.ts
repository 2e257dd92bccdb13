import { EFFORT_LEVELS, type EffortLevel } from "./effort-levels";
import type { EffortMap } from "./reasoning-profile";

/** These levels under their own names, and no other. */
export function onlyLevels(...levels: EffortLevel[]): EffortMap {
  return Object.fromEntries(EFFORT_LEVELS.map((level) => [level, levels.includes(level) ? level : null]));
}

/** The same names for models whose thinking is switched off by leaving it out of the request. */
export function withSwitch({ off: _, ...names }: EffortMap): EffortMap {
  return names;
}

export const OPENAI_STANDARD_LEVELS = ["off", "low", "medium", "high", "xhigh"] as const;
export const OPENAI_MAX_LEVELS = [...OPENAI_STANDARD_LEVELS, "max"] as const;
export const CLAUDE_ALWAYS_ON_LEVELS = ["low", "medium", "high", "xhigh", "max"] as const;

export const OPENAI_STANDARD_EFFORT_MAP: EffortMap = { off: "none", minimal: "low", xhigh: "xhigh" };
export const OPENAI_MAX_EFFORT_MAP: EffortMap = { ...OPENAI_STANDARD_EFFORT_MAP, max: "max" };
export const CLAUDE_NATIVE_EFFORT_MAP: EffortMap = { ...onlyLevels(...CLAUDE_ALWAYS_ON_LEVELS), minimal: "low" };
export const GEMINI_4_EFFORT_MAP = onlyLevels("low", "medium", "high");
export const GEMINI_4_HYDROGEN_EFFORT_MAP: EffortMap = { ...GEMINI_4_EFFORT_MAP, xhigh: "xhigh" };
