import type { EffortLevel } from "./effort-levels";
import type { EffortMap, ReasoningEncoding, ReasoningProfile } from "./reasoning-profile";

/** The levels that a person may choose from for a model. */
export interface ReasoningCapability {
  readonly source: "profile" | "pi-catalog";
  readonly levels: readonly EffortLevel[];
  readonly defaultLevel: EffortLevel;
  /** The provider's names of these levels, where they have one. */
  readonly effortMap?: Readonly<Partial<Record<EffortLevel, string>>>;
}

/** What the agent runtime's own catalog tells of a model. */
export interface ReasoningCatalogEntry {
  readonly reasoning: readonly EffortLevel[];
  readonly thinkingLevelMap?: EffortMap;
}

function namesOf(levels: readonly EffortLevel[], map: EffortMap = {}): Pick<ReasoningCapability, "effortMap"> {
  const named = levels.filter((level) => typeof map[level] === "string");
  return named.length > 0 ? { effortMap: Object.fromEntries(named.map((level) => [level, map[level]])) } : {};
}

/** Null when there is nothing to choose: no level is left, or only "off". */
export function buildReasoningCapability(model: {
  readonly profile?: ReasoningProfile | null;
  readonly encoding?: ReasoningEncoding | null;
  readonly catalog?: ReasoningCatalogEntry | null;
}): ReasoningCapability | null {
  const { profile, encoding, catalog } = model;
  // Families have members that do not think, and their catalog says so.
  if (catalog && catalog.reasoning.every((level) => level === "off")) return null;
  const levels = profile
    ? profile.levels.filter((level) => catalog?.thinkingLevelMap?.[level] !== null)
    : (catalog?.reasoning ?? []);
  if (levels.every((level) => level === "off")) return null;
  const preferred = profile?.defaultLevel ?? "high";
  return {
    source: profile ? "profile" : "pi-catalog",
    levels,
    defaultLevel: levels.includes(preferred) ? preferred : levels[0]!,
    ...namesOf(levels, profile ? encoding?.effortMap : catalog?.thinkingLevelMap),
  };
}
