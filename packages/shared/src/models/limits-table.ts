/*
 * Holds the fixed numbers and rules from which the functions in limits.ts answer. A model's size
 * comes from the first row of MODEL_LIMITS that matches its name, while LONG_CONTEXT_MODELS is
 * asked whether one of its rules matches, so order matters only in the former. The provider table
 * is a further gate: a name must start with one of the provider's prefixes and also pass
 * LONG_CONTEXT_MODELS. The tables are not derived from each other, so a new model with a long
 * window may need an entry in each. DEFAULT_CONTEXT_WINDOW is also what a long window falls to
 * when the person declines it.
 */
import type { ModelRule } from "./model-name";

/** The window of a model that nothing else tells about. */
export const DEFAULT_CONTEXT_WINDOW = 200_000;
/** The least window of a model that may use the long one. */
export const LONG_CONTEXT_WINDOW = 1_000_000;
/** How much a model that nothing else tells about may write in one answer. */
export const DEFAULT_OUTPUT_LIMIT = 32_000;

/** Models that may use the long window. */
export const LONG_CONTEXT_MODELS: readonly ModelRule[] = [
  { prefix: "claude-haiku-", minVersion: 5.5 },
  { prefix: "claude-sonnet-", minVersion: 4 },
  { prefix: "claude-opus-", minVersion: 4.6 },
  { prefix: "claude-fable-", minVersion: 5 },
  { prefix: "gpt-", minVersion: 5.4, except: /mini|nano/ },
  { prefix: "deepseek-v", minVersion: 4 },
  { names: ["deepseek-flash", "deepseek-pro"] },
  { prefix: "kimi-k", minVersion: 3 },
  { names: ["k3"] },
  { prefix: "glm-", minVersion: 5.2 },
  { prefix: "mimo-v", minVersion: 2.5 },
  { names: ["mimo-v2-pro"] },
  { prefix: "minimax-m", minVersion: 3 },
  { prefix: "gemini-", minVersion: 4 },
  { prefix: "qwen", minVersion: 4 },
  { prefix: "grok-", minVersion: 4.6, except: /^grok-4\.7/ },
];

/** For which models of a provider the Claude engine may ask for the long window. */
export const AGENT_SDK_1M_PROVIDER_FAMILIES: Readonly<Record<string, readonly string[]>> = {
  anthropic: ["claude-sonnet-", "claude-opus-", "claude-fable-", "claude-haiku-"],
  deepseek: ["deepseek-v", "deepseek-flash", "deepseek-pro"],
  "kimi-api": ["kimi-k", "k3"],
  "kimi-coding": ["kimi-k", "k3"],
  zhipu: ["glm-"],
  "zhipu-coding": ["glm-"],
  "zhipu-coding-team": ["glm-"],
  "ark-coding-plan": ["glm-"],
  doubao: ["glm-"],
  minimax: ["minimax-m"],
  xiaomi: ["mimo-v"],
  "xiaomi-token-plan": ["mimo-v"],
};

/**
 * Built from the second and third value of the matching row. A size in the name goes before the
 * row's window, and the answer is capped at the window: "doubao-1-5-pro-32k" matches no row, so it
 * gets 32 * 1024 = 32_768 and the stand-by output of 8_192. With neither row nor size there are no
 * limits at all, but null. Among rows with the same prefix the higher minVersion must come first:
 * "claude-opus-4-5" fails the row for 4.6 and takes 64_000 output from the one for 4.5, but would
 * get 32_000 if the row without a version stood above.
 */
export interface ModelLimits {
  /** Tokens of question and answer together. */
  readonly contextWindow: number;
  /** Tokens of one answer. */
  readonly outputLimit: number;
}

/** What is known of each line of models; the first row that matches counts, so narrow rows stand before wide ones. */
export const MODEL_LIMITS: readonly (readonly [models: ModelRule, contextWindow: number, outputLimit: number])[] = [
  [{ prefix: "claude-fable-" }, LONG_CONTEXT_WINDOW, 128_000],
  [{ prefix: "claude-opus-", minVersion: 4.6 }, LONG_CONTEXT_WINDOW, 128_000],
  [{ prefix: "claude-opus-", minVersion: 4.5 }, 200_000, 64_000],
  [{ prefix: "claude-opus-" }, 200_000, 32_000],
  [{ prefix: "claude-sonnet-", minVersion: 4.6 }, LONG_CONTEXT_WINDOW, 128_000],
  [{ prefix: "claude-sonnet-" }, LONG_CONTEXT_WINDOW, 64_000],
  [{ prefix: "claude-haiku-", minVersion: 5.5 }, LONG_CONTEXT_WINDOW, 128_000],
  [{ prefix: "claude-haiku-" }, 200_000, 64_000],
  [{ prefix: "claude-3-7-" }, 200_000, 64_000],
  [{ prefix: "claude-3-5-" }, 200_000, 8_192],
  [{ prefix: "claude-3-" }, 200_000, 4_096],

  [{ matches: (name) => /^gpt-5[\d.]*-(?:mini|nano)/.test(name) }, 400_000, 128_000],
  [{ matches: (name) => /^gpt-5[\d.]*-chat/.test(name) }, 128_000, 16_384],
  [{ prefix: "gpt-", minVersion: 5.4 }, 1_050_000, 128_000],
  [{ prefix: "gpt-", minVersion: 5 }, 400_000, 128_000],
  [{ prefix: "gpt-4.1" }, 1_047_576, 32_768],
  [{ prefix: "gpt-4o" }, 128_000, 16_384],
  [{ prefix: "gpt-4-turbo" }, 128_000, 4_096],
  [{ prefix: "gpt-oss-" }, 131_072, 32_768],
  [{ matches: (name) => /^o[1-9](?:-|$)/.test(name) }, 200_000, 100_000],

  [{ prefix: "gemini-4-carbon" }, LONG_CONTEXT_WINDOW, 32_768],
  [{ prefix: "gemini-4-argon" }, LONG_CONTEXT_WINDOW, 32_768],
  [{ prefix: "gemini-2.0-" }, 1_048_576, 8_192],
  [{ prefix: "gemini-1.5-" }, LONG_CONTEXT_WINDOW, 8_192],
  [{ prefix: "gemini-" }, 1_048_576, 65_536],
  [{ prefix: "gemma-4" }, 262_144, 32_768],

  [{ prefix: "deepseek-v", minVersion: 4 }, LONG_CONTEXT_WINDOW, 128_000],
  [{ names: ["deepseek-flash", "deepseek-pro"] }, LONG_CONTEXT_WINDOW, 128_000],
  [{ prefix: "deepseek-reasoner" }, 131_072, 65_536],
  [{ prefix: "deepseek-" }, 131_072, 8_192],

  [{ names: ["k3"] }, LONG_CONTEXT_WINDOW, 131_072],
  [{ prefix: "kimi-k", minVersion: 3 }, LONG_CONTEXT_WINDOW, 131_072],
  [{ prefix: "kimi-for-coding-highspeed" }, 262_144, 32_768],
  [{ prefix: "kimi-for-coding" }, LONG_CONTEXT_WINDOW, 32_768],
  [{ prefix: "kimi-k2-0711" }, 131_072, 16_384],
  [{ prefix: "kimi-k2" }, 262_144, 65_536],

  [{ prefix: "glm-", minVersion: 5.2 }, LONG_CONTEXT_WINDOW, 131_072],
  [{ prefix: "zai-glm-5" }, LONG_CONTEXT_WINDOW, 131_072],
  [{ prefix: "glm-5" }, 200_000, 131_072],
  [{ prefix: "glm-4.6v" }, 131_072, 32_768],
  [{ prefix: "glm-4.5v" }, 65_536, 16_384],
  [{ prefix: "glm-", minVersion: 4.6 }, 200_000, 131_072],
  [{ prefix: "glm-", minVersion: 4.5 }, 131_072, 98_304],
  [{ prefix: "glm-4" }, 128_000, 4_096],

  [{ names: ["qwen4-max"] }, LONG_CONTEXT_WINDOW, 131_072],
  [{ prefix: "qwen", minVersion: 4 }, LONG_CONTEXT_WINDOW, 65_536],
  [{ prefix: "qwen", minVersion: 3.8 }, LONG_CONTEXT_WINDOW, 131_072],
  [{ matches: (name) => /^qwen3\.\d-(?:max|plus|flash)/.test(name) }, LONG_CONTEXT_WINDOW, 65_536],
  [{ matches: (name) => /^qwen3-coder-(?:plus|flash)/.test(name) }, LONG_CONTEXT_WINDOW, 65_536],
  [{ matches: (name) => /^qwen3-(?:next|vl|.*-2507)/.test(name) }, 262_144, 16_384],
  [{ matches: (name) => /^qwen3-(?:max|coder)/.test(name) }, 262_144, 65_536],
  [{ prefix: "qwen", minVersion: 3.5 }, 262_144, 65_536],
  [{ prefix: "qwen3" }, 40_960, 16_384],
  [{ matches: (name) => /^qwen-(?:plus|flash|turbo)/.test(name) }, LONG_CONTEXT_WINDOW, 32_768],
  [{ prefix: "qwen" }, 32_768, 8_192],

  [{ prefix: "minimax-m", minVersion: 3 }, LONG_CONTEXT_WINDOW, 131_072],
  [{ prefix: "minimax-m" }, 204_800, 131_072],

  [{ names: ["mimo-v2-pro"] }, LONG_CONTEXT_WINDOW, 131_072],
  [{ prefix: "mimo-v", minVersion: 2.5 }, LONG_CONTEXT_WINDOW, 131_072],
  [{ prefix: "mimo-v" }, 262_144, 65_536],

  [{ prefix: "doubao-seed-" }, 262_144, 65_536],

  [{ prefix: "grok-4.7" }, 500_000, 128_000],
  [{ prefix: "grok-", minVersion: 4.6 }, LONG_CONTEXT_WINDOW, 128_000],
  [{ prefix: "grok-", minVersion: 4.5 }, 500_000, 128_000],
  [{ prefix: "grok-", minVersion: 4.3 }, LONG_CONTEXT_WINDOW, 30_000],
  [{ matches: (name) => /^grok-4(?:\.20|(?:-1)?-fast)/.test(name) }, 2_000_000, 30_000],
  [{ prefix: "grok-4" }, 256_000, 64_000],
  [{ prefix: "grok-code" }, 256_000, 10_000],
  [{ prefix: "grok-" }, 131_072, 8_192],

  [{ names: ["mistral-large-latest", "mistral-large-4"] }, 1_048_576, 262_144],
  [{ matches: (name) => /^(?:mistral|magistral|ministral|devstral)-/.test(name) }, 262_144, 65_536],
  [{ prefix: "codestral-" }, 256_000, 8_192],

  [{ prefix: "hy4" }, 1_048_576, 65_536],
  [{ prefix: "step-5" }, LONG_CONTEXT_WINDOW, 65_536],
  [{ prefix: "longcat-" }, LONG_CONTEXT_WINDOW, 131_072],
];
