/*
 * Follows a thinking level from the wish to what is sent: `normalize` fits the wish to the
 * profile, the effort maps give it a name, and `buildReasoningCapability` joins profile and
 * catalog into the choices offered. The last table checks the separate policy by which Chat asks
 * for thinking over Anthropic's protocol.
 */
import { expect, test } from "vitest";
import type { WireProtocol } from "../protocols";
import { resolveAnthropicThinkingPolicy } from "./chat-thinking";
import { buildReasoningCapability, type ReasoningCatalogEntry } from "./capability";
import { REASONING_MODEL_FAMILIES, resolveReasoningProfile } from "./model-families";
import { lowestEffortWireValue } from "./reasoning-profile";

/**
 * The `!` checks nothing at run time: an id without a profile over this protocol yields null, and
 * the test breaks at the first property read.
 */
function profileOf(modelId: string, transport: WireProtocol = "anthropic-messages") {
  return resolveReasoningProfile({ modelId, transport })!;
}

// A wish to think does not end in "off" even where that is offered: "minimal" on glm-4.6, which
// has off and high, becomes high.
test.each([
  ["claude-opus-5", undefined, "high"],
  ["claude-opus-5", "minimal", "low"],
  ["claude-opus-5", "off", "low"],
  ["claude-haiku-5-5", "off", "off"],
  ["minimax-m3.1-flash", undefined, "max"],
  ["deepseek-v4-pro", "low", "high"],
  ["deepseek-v4-pro", "xhigh", "max"],
  ["glm-4.6", "minimal", "high"],
  ["glm-4.6", "max", "high"],
] as const)("%s uses for the level %s the level %s", (modelId, wanted, used) => {
  expect(profileOf(modelId).normalize(wanted)).toBe(used);
});

test("every level that a profile offers can be written in each of its protocols", () => {
  for (const [, { id, levels, defaultLevel, encodings }] of REASONING_MODEL_FAMILIES) {
    expect(levels, id).toContain(defaultLevel);
    for (const { effortMap } of Object.values(encodings)) {
      // Only null counts as a failure. A level without an entry passes, since it goes by its own
      // name.
      expect(
        levels.filter((level) => effortMap[level] === null),
        id,
      ).toEqual([]);
    }
  }
});

// gpt-6 maps "off" to null, so the search moves on to "low"; glm-4.6 names no effort at all and
// gives null.
test.each([
  ["gpt-5.5", "none"],
  ["gpt-6", "low"],
  ["grok-4.7", "low"],
  ["glm-4.6", null],
])("the least effort of %s is written %s", (modelId, value) => {
  expect(lowestEffortWireValue(profileOf(modelId, "openai-completions"), "openai-completions")).toBe(value);
});

// In the second row the catalog's nulls strike out off and high. Only max is left, so the default
// moves there from high.
test.each<[case_: string, modelId: string | null, catalog: ReasoningCatalogEntry | null, capability: object | null]>([
  [
    "a profile alone",
    "deepseek-v4-pro",
    null,
    {
      source: "profile",
      levels: ["off", "high", "max"],
      defaultLevel: "high",
      effortMap: { high: "high", max: "max" },
    },
  ],
  [
    "a catalog that knows less",
    "deepseek-v4-pro",
    { reasoning: ["off", "high", "max"], thinkingLevelMap: { off: null, high: null } },
    { source: "profile", levels: ["max"], defaultLevel: "max", effortMap: { max: "max" } },
  ],
  ["a member of a family that does not think", "qwen3-coder-plus", { reasoning: ["off"] }, null],
  [
    "a catalog alone",
    null,
    { reasoning: ["low", "medium"], thinkingLevelMap: { low: "LOW", medium: null, high: "HIGH" } },
    { source: "pi-catalog", levels: ["low", "medium"], defaultLevel: "low", effortMap: { low: "LOW" } },
  ],
  ["a catalog with nothing to choose", null, { reasoning: ["off"] }, null],
  ["nothing", null, null, null],
])("levels to choose from: %s", (_case, modelId, catalog, capability) => {
  const profile = modelId ? profileOf(modelId) : null;
  const encoding = profile?.encodings["anthropic-messages"];
  expect(buildReasoningCapability({ profile, encoding, catalog })).toEqual(capability);
});

// claude-opus-4-6 and claude-opus-5 share a reasoning profile but differ here: only the former can
// be told explicitly not to think.
test.each([
  ["anthropic-compatible", "deepseek-v4.1-flash", "effort-based-max", "explicit-disabled"],
  ["deepseek", "deepseek-chat", "manual-only", "explicit-disabled"],
  ["kimi-coding", "kimi-for-coding", "none", "omit-field"],
  ["xiaomi", "mimo-v2.6-pro", "manual-only", "explicit-disabled"],
  ["anthropic", "claude-opus-4-6", "adaptive-preferred", "explicit-disabled"],
  ["anthropic", "claude-opus-5", "adaptive-only", "omit-field"],
  ["anthropic", "claude-haiku-4-5-20251001", "manual-only", "explicit-disabled"],
])("Chat asks %s for the thinking of %s: %s, %s", (provider, modelId, mode, disableStrategy) => {
  expect(resolveAnthropicThinkingPolicy(provider, modelId)).toEqual({ mode, disableStrategy });
});
