/*
 * Holds the reasoning profiles that `REASONING_MODEL_FAMILIES` assigns to models: the levels a
 * family offers, the one it starts with, and how each protocol writes them. Small helpers build
 * the encodings that several families share, and `reasoningProfile` adds `normalize` to each
 * result. A protocol left out of `encodings` makes `resolveReasoningProfile` return null there.
 * Levels run from weakest to strongest, and an offered level must not be null in a map. Some
 * profiles spread an earlier one, so the order of the constants matters.
 */
import {
  CLAUDE_ALWAYS_ON_LEVELS,
  CLAUDE_NATIVE_EFFORT_MAP,
  GEMINI_4_EFFORT_MAP,
  GEMINI_4_HYDROGEN_EFFORT_MAP,
  onlyLevels,
  OPENAI_MAX_EFFORT_MAP,
  OPENAI_MAX_LEVELS,
  OPENAI_STANDARD_EFFORT_MAP,
  OPENAI_STANDARD_LEVELS,
  withSwitch,
} from "./effort-maps";
import { reasoningProfile, type EffortMap, type EncodingKind, type ReasoningProfile } from "./reasoning-profile";

type Encodings = ReasoningProfile["encodings"];

/** Both OpenAI protocols write an effort the same way. */
function openAiEffort(effortMap: EffortMap): Encodings {
  // `as const` keeps `kind` a literal; as a plain string it would not fit `EncodingKind`.
  const encoding = { kind: "openai-reasoning-effort", effortMap } as const;
  return { "openai-completions": encoding, "openai-responses": encoding };
}

/** Makers who serve their models through Anthropic's protocol too understand its budget of thinking tokens there. */
function besideAnthropic(chatCompletions: EncodingKind, effortMap: EffortMap): Encodings {
  // Both protocols get the same map and differ only in kind. Where "off" is written differently on
  // each, as for GLM 5.2, the encodings are spelled out instead.
  return {
    "openai-completions": { kind: chatCompletions, effortMap },
    "anthropic-messages": { kind: "anthropic-manual", effortMap },
  };
}

/** No effort has a name here: a request that names one may be refused. */
const { high: _, ...NO_EFFORT_MAP } = onlyLevels("high");

/** Models that think or do not think, without degrees. */
function toggleProfile(id: string): ReasoningProfile {
  // "high" stands for thinking as such. It has no entry in the map, which is allowed, whereas null
  // would mean that the level does not exist. A wish for "minimal" or "max" therefore comes out as
  // "high".
  return reasoningProfile({
    id,
    levels: ["off", "high"],
    defaultLevel: "high",
    encodings: besideAnthropic("provider-toggle", withSwitch(NO_EFFORT_MAP)),
  });
}

/** GPT-6 always thinks; its smaller models that can stop are not told apart by their version. */
export const GPT_6_PROFILE = reasoningProfile({
  id: "openai-gpt-6",
  levels: ["low", "medium", "high", "xhigh", "max"],
  defaultLevel: "medium",
  encodings: openAiEffort({ ...OPENAI_MAX_EFFORT_MAP, off: null }),
});

/**
 * For versions from 5.6 up to, but not including, 6. Here "off" stays available, which the GPT-6
 * profile takes out of the same map.
 */
export const GPT_5_MAX_PROFILE = reasoningProfile({
  id: "openai-gpt-5-max",
  levels: OPENAI_MAX_LEVELS,
  defaultLevel: "medium",
  encodings: openAiEffort(OPENAI_MAX_EFFORT_MAP),
});

/**
 * "off" has a name of its own here, "none", so that is also what `lowestEffortWireValue` finds for
 * gpt-5.5.
 */
export const GPT_5_STANDARD_PROFILE = reasoningProfile({
  id: "openai-gpt-5-standard",
  levels: OPENAI_STANDARD_LEVELS,
  defaultLevel: "medium",
  encodings: openAiEffort(OPENAI_STANDARD_EFFORT_MAP),
});

export const O_SERIES_PROFILE = reasoningProfile({
  id: "openai-o-series",
  levels: ["low", "medium", "high"],
  defaultLevel: "medium",
  encodings: openAiEffort(onlyLevels("low", "medium", "high")),
});

/**
 * DeepSeek is encoded for Anthropic's protocol, which its channels speak to agents. On the other one Chat switches
 * thinking off by a field of DeepSeek's own, beside which an effort would make no sense.
 */
export const DEEPSEEK_V4_FLASH_PROFILE = reasoningProfile({
  id: "deepseek-v4-flash",
  levels: ["off", "low", "high", "max"],
  defaultLevel: "high",
  encodings: {
    "anthropic-messages": { kind: "deepseek-output-effort", effortMap: withSwitch(onlyLevels("low", "high", "max")) },
  },
});

/**
 * Without "low", unlike the flash models: a wish for low is raised to high, and xhigh becomes max.
 */
export const DEEPSEEK_V4_PRO_PROFILE = reasoningProfile({
  id: "deepseek-v4-pro",
  levels: ["off", "high", "max"],
  defaultLevel: "high",
  encodings: {
    "anthropic-messages": { kind: "deepseek-output-effort", effortMap: withSwitch(onlyLevels("high", "max")) },
  },
});

/**
 * Serves two rows of the families: "kimi-k" from version 3, and the names "k3" and
 * "kimi-for-coding", which carry no such prefix.
 */
export const KIMI_K3_PROFILE = reasoningProfile({
  id: "kimi-k3",
  levels: ["low", "high", "max"],
  defaultLevel: "high",
  encodings: besideAnthropic("openai-reasoning-effort", onlyLevels("low", "high", "max")),
});

/**
 * With a single level there is nothing to choose, and "off" is not offered, so the map goes
 * without `withSwitch`.
 */
export const KIMI_K2_7_PROFILE = reasoningProfile({
  id: "kimi-k2-7-always-on",
  levels: ["high"],
  defaultLevel: "high",
  encodings: besideAnthropic("provider-toggle", NO_EFFORT_MAP),
});

export const KIMI_K2_6_PROFILE = toggleProfile("kimi-k2-6-toggle");

/**
 * Also covers later versions: glm-5.4 lands here because the row for 5.3 and up stands before the
 * one for 5.2.
 */
export const GLM_5_3_PROFILE = reasoningProfile({
  id: "glm-5.3",
  levels: ["low", "high", "max"],
  defaultLevel: "high",
  encodings: besideAnthropic("zai-thinking-effort", onlyLevels("low", "high", "max")),
});

/**
 * Over completions "off" is sent as the effort "none"; over Anthropic's protocol it is a switch
 * without a name.
 */
export const GLM_5_2_PROFILE = reasoningProfile({
  id: "glm-5.2",
  levels: ["off", "high", "max"],
  defaultLevel: "high",
  encodings: {
    "openai-completions": { kind: "zai-thinking-effort", effortMap: { ...onlyLevels("high", "max"), off: "none" } },
    "anthropic-messages": { kind: "anthropic-manual", effortMap: withSwitch(onlyLevels("high", "max")) },
  },
});

export const GLM_LEGACY_PROFILE = toggleProfile("glm-legacy-toggle");

export const GROK_4_6_PROFILE = reasoningProfile({
  id: "grok-4.6",
  levels: ["low", "medium", "high", "xhigh"],
  defaultLevel: "high",
  encodings: openAiEffort(onlyLevels("low", "medium", "high", "xhigh")),
});

export const GROK_4_5_PROFILE = reasoningProfile({
  id: "grok-4.5",
  levels: ["low", "medium", "high"],
  defaultLevel: "high",
  encodings: openAiEffort(onlyLevels("low", "medium", "high")),
});

/**
 * `off` has to follow the spread, or an entry for it from `onlyLevels` would replace "none".
 */
export const GROK_4_3_PROFILE = reasoningProfile({
  id: "grok-4.3",
  levels: ["off", "low", "medium", "high"],
  defaultLevel: "medium",
  encodings: openAiEffort({ ...onlyLevels("low", "medium", "high"), off: "none" }),
});

export const GEMINI_4_PROFILE = reasoningProfile({
  id: "google-gemini-4",
  levels: ["low", "medium", "high"],
  defaultLevel: "high",
  encodings: {
    "google-generative-ai": { kind: "provider-toggle", effortMap: GEMINI_4_EFFORT_MAP },
    "openai-completions": { kind: "openai-reasoning-effort", effortMap: GEMINI_4_EFFORT_MAP },
  },
});

/**
 * The spread is shallow, so `encodings` replaces the whole object and must list both protocols
 * again. The id stays "google-gemini-4". `reasoningProfile` also replaces the inherited
 * `normalize`, which knows nothing of "xhigh".
 */
export const GEMINI_4_HYDROGEN_PROFILE = reasoningProfile({
  ...GEMINI_4_PROFILE,
  levels: [...GEMINI_4_PROFILE.levels, "xhigh"],
  encodings: {
    "google-generative-ai": { kind: "provider-toggle", effortMap: GEMINI_4_HYDROGEN_EFFORT_MAP },
    "openai-completions": { kind: "openai-reasoning-effort", effortMap: GEMINI_4_HYDROGEN_EFFORT_MAP },
  },
});

/**
 * There is no "medium" between low and high.
 */
export const QWEN_4_PROFILE = reasoningProfile({
  id: "qwen-4",
  levels: ["off", "low", "high", "xhigh"],
  defaultLevel: "high",
  encodings: {
    "openai-completions": {
      kind: "qwen-thinking-effort",
      effortMap: { ...onlyLevels("low", "high", "xhigh"), off: "none" },
    },
    "anthropic-messages": { kind: "anthropic-manual", effortMap: withSwitch(onlyLevels("low", "high", "xhigh")) },
  },
});

/** Nothing says that the preview can stop thinking, so that is not offered. */
export const QWEN_4_MAX_PREVIEW_PROFILE = reasoningProfile({
  ...QWEN_4_PROFILE,
  levels: ["low", "high", "xhigh"],
  encodings: besideAnthropic("qwen-thinking-effort", onlyLevels("low", "high", "xhigh")),
});

/**
 * Here "medium" exists and "high" does not, the reverse of Qwen 4, so the default differs too.
 */
export const QWEN_3_8_PROFILE = reasoningProfile({
  id: "qwen-3.8",
  levels: ["off", "low", "medium", "xhigh"],
  defaultLevel: "medium",
  encodings: besideAnthropic("qwen-thinking-effort", withSwitch(onlyLevels("low", "medium", "xhigh"))),
});

export const QWEN_TOGGLE_PROFILE = toggleProfile("qwen-toggle");
export const MIMO_TOGGLE_PROFILE = toggleProfile("mimo-toggle");

/**
 * Three protocols share one map: Anthropic's as adaptive effort, and the two that `openAiEffort`
 * adds. Without a wish the strongest level is used.
 */
export const MINIMAX_FLASH_PROFILE = reasoningProfile({
  id: "minimax-m3.1-flash",
  levels: CLAUDE_ALWAYS_ON_LEVELS,
  defaultLevel: "max",
  encodings: {
    "anthropic-messages": { kind: "adaptive-effort", effortMap: CLAUDE_NATIVE_EFFORT_MAP },
    ...openAiEffort(CLAUDE_NATIVE_EFFORT_MAP),
  },
});

/**
 * Not a `toggleProfile`, because both states have a name on the wire: "high" and "none".
 */
export const MISTRAL_EFFORT_PROFILE = reasoningProfile({
  id: "mistral-effort",
  levels: ["off", "high"],
  defaultLevel: "high",
  encodings: {
    "mistral-conversations": { kind: "provider-toggle", effortMap: { ...onlyLevels("high"), off: "none" } },
  },
});

/**
 * Two rows of the families lead here. The one for `MISTRAL_EFFORT_MODELS` comes before them, which
 * is why mistral-medium-latest gets off and high instead.
 */
export const MISTRAL_REASONING_PROFILE = reasoningProfile({
  id: "mistral-reasoning",
  levels: ["low", "medium", "high"],
  defaultLevel: "high",
  encodings: {
    "mistral-conversations": { kind: "provider-toggle", effortMap: onlyLevels("low", "medium", "high") },
  },
});

/**
 * Anthropic's protocol alone: the same Claude model has no profile over completions.
 */
function adaptive(effortMap: EffortMap): Encodings {
  return { "anthropic-messages": { kind: "adaptive-effort", effortMap } };
}

export const CLAUDE_NATIVE_PROFILE = reasoningProfile({
  id: "claude-adaptive",
  levels: CLAUDE_ALWAYS_ON_LEVELS,
  defaultLevel: "high",
  encodings: adaptive(CLAUDE_NATIVE_EFFORT_MAP),
});

/**
 * Must go through `reasoningProfile` again. A bare spread would change `defaultLevel` but keep the
 * old `normalize`, which answers "high" when there is no wish.
 */
export const CLAUDE_NATIVE_MEDIUM_PROFILE = reasoningProfile({ ...CLAUDE_NATIVE_PROFILE, defaultLevel: "medium" });

/** Chosen for the longest work, so it starts higher than the others. */
export const CLAUDE_OPUS_55_PROFILE = reasoningProfile({ ...CLAUDE_NATIVE_PROFILE, defaultLevel: "xhigh" });

/** The one of its generation that can also answer without thinking. */
export const CLAUDE_HAIKU_55_PROFILE = reasoningProfile({
  ...CLAUDE_NATIVE_MEDIUM_PROFILE,
  levels: ["off", ...CLAUDE_ALWAYS_ON_LEVELS],
  encodings: adaptive(withSwitch(CLAUDE_NATIVE_EFFORT_MAP)),
});
