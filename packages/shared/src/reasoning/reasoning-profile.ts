import type { WireProtocol } from "../protocols";
import { EFFORT_LEVELS, nearestLevel, type EffortLevel } from "./effort-levels";

/**
 * The provider's own names of the levels. Null: the models have no such level. Without an entry a level goes by its own
 * name, and "off" by leaving the field out.
 */
export type EffortMap = Readonly<Partial<Record<EffortLevel, string | null>>>;

/** How a level is written into a request. */
export type EncodingKind =
  /** Anthropic's adaptive thinking with an effort. */
  | "adaptive-effort"
  /** Thinking on or off, and an output effort. */
  | "deepseek-output-effort"
  /** Anthropic's older thinking with a budget of tokens. */
  | "anthropic-manual"
  | "openai-reasoning-effort"
  | "qwen-thinking-effort"
  | "zai-thinking-effort"
  /** The provider's own switch, without an effort. */
  | "provider-toggle";

export interface ReasoningEncoding {
  readonly kind: EncodingKind;
  readonly effortMap: EffortMap;
}

/** What one family of models accepts, and how each protocol writes it. */
export interface ReasoningProfile {
  readonly id: string;
  /** Weakest first. */
  readonly levels: readonly EffortLevel[];
  readonly defaultLevel: EffortLevel;
  /** The level that is really used for a wish, or for none. */
  readonly normalize: (level?: EffortLevel | null) => EffortLevel;
  readonly encodings: Readonly<Partial<Record<WireProtocol, ReasoningEncoding>>>;
}

export function reasoningProfile(profile: Omit<ReasoningProfile, "normalize">): ReasoningProfile {
  const { levels, defaultLevel } = profile;
  return { ...profile, normalize: (level) => (level ? nearestLevel(levels, level) : defaultLevel) };
}

/** What makes a model answer soonest, for titles and other small requests. */
export function lowestEffortWireValue(profile: ReasoningProfile, transport: WireProtocol): string | null {
  const names = profile.encodings[transport]?.effortMap ?? {};
  return EFFORT_LEVELS.map((level) => names[level]).find((name) => typeof name === "string") ?? null;
}
