/*
 * Checks two lookups against one table: which reasoning profile a model has over a given protocol,
 * and how large its context window and output are. Each row feeds its model id to
 * `resolveReasoningProfile` together with the protocol, and to `builtinModelLimits` alone. Both
 * answers are flattened to strings, numbers and nulls, so a model without a profile or without
 * known limits goes through the same assertions as one that has them. The rows keep no state
 * between them and may stand in any order, unlike the rows of `REASONING_MODEL_FAMILIES`, where
 * the first match wins.
 */
import { expect, test } from "vitest";
import { builtinModelLimits } from "../models";
import type { WireProtocol } from "../protocols";
import { resolveReasoningProfile } from "./model-families";

/**
 * Left without a type annotation, these constants keep their literal types, so `Row` can check
 * them against `WireProtocol`. Widened to `string` they would no longer fit the tuple.
 */
const anthropic = "anthropic-messages";
const completions = "openai-completions";
const responses = "openai-responses";
const google = "google-generative-ai";
const mistral = "mistral-conversations";

/**
 * A null profile goes with two empty strings, for the levels and the default. The levels are one
 * text separated by spaces, weakest first, so a changed order fails as surely as a missing level.
 */
type Row = [
  modelId: string,
  transport: WireProtocol,
  profile: string | null,
  levels: string,
  defaultLevel: string,
  contextWindow: number | null,
  outputLimit: number | null,
];

// Many rows sit at the edge of a rule. "claude-opus-5-5" expects xhigh because its row by name
// stands before the general one for Opus, which would give high. "gpt-5.2-pro" has the prefix and
// a sufficient version, but "-pro" at its end is excepted in every GPT row, so nothing matches.
// "claude-opus-4-6" finds its family over both protocols, yet gets null over completions, where
// that profile has no encoding. "grok-4.20-0309-reasoning" expects no profile, so 4.20 must count
// as lower than 4.3.
test.each<Row>([
  ["claude-fable-5", anthropic, "claude-adaptive", "low medium high xhigh max", "high", 1_000_000, 128_000],
  ["claude-fable-5-2", anthropic, "claude-adaptive", "low medium high xhigh max", "medium", 1_000_000, 128_000],
  ["claude-opus-5-5", anthropic, "claude-adaptive", "low medium high xhigh max", "xhigh", 1_000_000, 128_000],
  [
    "claude-sonnet-5-5-20261104",
    anthropic,
    "claude-adaptive",
    "low medium high xhigh max",
    "medium",
    1_000_000,
    128_000,
  ],
  ["claude-haiku-5-5", anthropic, "claude-adaptive", "off low medium high xhigh max", "medium", 1_000_000, 128_000],
  ["claude-opus-4-6", anthropic, "claude-adaptive", "low medium high xhigh max", "high", 1_000_000, 128_000],
  ["claude-opus-4-6", completions, null, "", "", 1_000_000, 128_000],
  ["claude-opus-4-5-20251101", anthropic, null, "", "", 200_000, 64_000],
  ["claude-sonnet-4-5", anthropic, null, "", "", 1_000_000, 64_000],
  ["claude-haiku-4-5-20251001", anthropic, null, "", "", 200_000, 64_000],
  ["claude-3-5-sonnet-20241022", anthropic, null, "", "", 200_000, 8_192],
  ["gpt-6", responses, "openai-gpt-6", "low medium high xhigh max", "medium", 1_050_000, 128_000],
  ["gpt-6.2-sol", responses, "openai-gpt-6", "low medium high xhigh max", "medium", 1_050_000, 128_000],
  ["gpt-5.6-terra", responses, "openai-gpt-5-max", "off low medium high xhigh max", "medium", 1_050_000, 128_000],
  ["openai/gpt-5.5", completions, "openai-gpt-5-standard", "off low medium high xhigh", "medium", 1_050_000, 128_000],
  ["gpt-5.4-mini", responses, "openai-gpt-5-standard", "off low medium high xhigh", "medium", 400_000, 128_000],
  ["gpt-5-2025-08-07", responses, "openai-gpt-5-standard", "off low medium high xhigh", "medium", 400_000, 128_000],
  ["gpt-5.2-pro", responses, null, "", "", 400_000, 128_000],
  ["gpt-5.3-chat-latest", responses, null, "", "", 128_000, 16_384],
  ["gpt-4o", completions, null, "", "", 128_000, 16_384],
  ["o4-mini", responses, "openai-o-series", "low medium high", "medium", 200_000, 100_000],
  ["deepseek-flash", anthropic, "deepseek-v4-flash", "off low high max", "high", 1_000_000, 128_000],
  ["deepseek-v4.1-flash-1017", anthropic, "deepseek-v4-flash", "off low high max", "high", 1_000_000, 128_000],
  ["deepseek-v4-pro", anthropic, "deepseek-v4-pro", "off high max", "high", 1_000_000, 128_000],
  ["deepseek-v4-pro", completions, null, "", "", 1_000_000, 128_000],
  ["deepseek-chat", completions, null, "", "", 131_072, 8_192],
  ["kimi-k3.1-pro", completions, "kimi-k3", "low high max", "high", 1_000_000, 131_072],
  ["k3-256k", anthropic, "kimi-k3", "low high max", "high", 262_144, 131_072],
  ["kimi-for-coding", anthropic, "kimi-k3", "low high max", "high", 1_000_000, 32_768],
  ["kimi-k2.7-code", anthropic, "kimi-k2-7-always-on", "high", "high", 262_144, 65_536],
  ["kimi-k2.6", completions, "kimi-k2-6-toggle", "off high", "high", 262_144, 65_536],
  ["kimi-k2-0905-preview", completions, null, "", "", 262_144, 65_536],
  ["moonshot-v1-128k", completions, null, "", "", 131_072, 8_192],
  ["glm-5.4", completions, "glm-5.3", "low high max", "high", 1_000_000, 131_072],
  ["GLM-5.3", anthropic, "glm-5.3", "low high max", "high", 1_000_000, 131_072],
  ["glm-5.2", completions, "glm-5.2", "off high max", "high", 1_000_000, 131_072],
  ["glm-5.1", completions, "glm-legacy-toggle", "off high", "high", 200_000, 131_072],
  ["glm-4.6", anthropic, "glm-legacy-toggle", "off high", "high", 200_000, 131_072],
  ["glm-4.6-preview", completions, null, "", "", 200_000, 131_072],
  ["grok-4.7", responses, "grok-4.6", "low medium high xhigh", "high", 500_000, 128_000],
  ["grok-4.6", completions, "grok-4.6", "low medium high xhigh", "high", 1_000_000, 128_000],
  ["grok-4.5", responses, "grok-4.5", "low medium high", "high", 500_000, 128_000],
  ["grok-4.3", responses, "grok-4.3", "off low medium high", "medium", 1_000_000, 30_000],
  ["grok-4.20-0309-reasoning", responses, null, "", "", 2_000_000, 30_000],
  ["gemini-4-argon", google, "google-gemini-4", "low medium high", "high", 1_000_000, 32_768],
  ["gemini-4-hydrogen", google, "google-gemini-4", "low medium high xhigh", "high", 1_048_576, 65_536],
  ["models/gemini-3.1-pro-preview", google, null, "", "", 1_048_576, 65_536],
  ["qwen4-max", completions, "qwen-4", "off low high xhigh", "high", 1_000_000, 131_072],
  ["qwen4-max-preview", completions, "qwen-4", "low high xhigh", "high", 1_000_000, 131_072],
  ["Qwen/Qwen3.8-27B", completions, "qwen-3.8", "off low medium xhigh", "medium", 1_000_000, 131_072],
  ["qwen3.7-plus", anthropic, "qwen-toggle", "off high", "high", 1_000_000, 65_536],
  ["qwen3-235b-a22b-2507", completions, "qwen-toggle", "off high", "high", 262_144, 16_384],
  ["qwen3:8b", completions, "qwen-toggle", "off high", "high", 40_960, 16_384],
  ["qwen-plus", completions, null, "", "", 1_000_000, 32_768],
  ["MiniMax-M3.1-Flash", anthropic, "minimax-m3.1-flash", "low medium high xhigh max", "max", 1_000_000, 131_072],
  ["MiniMax-M2.7", anthropic, null, "", "", 204_800, 131_072],
  ["mimo-v2.6-pro", anthropic, "mimo-toggle", "off high", "high", 1_000_000, 131_072],
  ["mimo-v2-flash", anthropic, null, "", "", 262_144, 65_536],
  ["doubao-seed-2-0-pro-260215", completions, null, "", "", 262_144, 65_536],
  ["mistral-medium-latest", mistral, "mistral-effort", "off high", "high", 262_144, 65_536],
  ["mistral-large-latest", mistral, "mistral-reasoning", "low medium high", "high", 1_048_576, 262_144],
  ["mistral-large-2512", mistral, "mistral-reasoning", "low medium high", "high", 262_144, 65_536],
  ["unheard-of", completions, null, "", "", null, null],
])("%s through %s", (modelId, transport, profile, levels, defaultLevel, contextWindow, outputLimit) => {
  // The id goes in as the row writes it. Capitals, prefixes such as "openai/" or "models/", dates
  // and tags such as ":8b" are for the lookup to deal with.
  const found = resolveReasoningProfile({ modelId, transport });
  // Limits do not depend on the protocol: "deepseek-v4-pro" expects the same two numbers in both
  // its rows, though only one of them has a profile.
  const limits = builtinModelLimits(modelId);
  // The id of the profile is compared first, so a model that slips into a neighbouring family
  // shows up even where levels and default agree, as with "glm-legacy-toggle" and "qwen-toggle".
  expect([found?.id ?? null, found?.levels.join(" ") ?? "", found?.defaultLevel ?? ""]).toEqual([
    profile,
    levels,
    defaultLevel,
  ]);
  // Comes second, so it is not reached when the profile is already wrong. Limits that are not
  // known read as null, as for "unheard-of".
  expect([limits?.contextWindow ?? null, limits?.outputLimit ?? null]).toEqual([contextWindow, outputLimit]);
});
