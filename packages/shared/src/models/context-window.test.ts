/*
 * Pins how the context window of a model is found and then changed by choice, with plain calls and
 * no mocks. The first table feeds resolveContextWindow reports with tiny windows such as 5, 7 and
 * 9, so a result shows at once whether it came from the report or from the built-in table. The
 * next two tests ask which models may use the long window, first by name alone and then together
 * with a provider. The last one covers the person's choice on top of a known window. Expected
 * numbers such as 200_000 come from the limits table, so a changed row there can break a case
 * here.
 */
import { expect, test } from "vitest";
import { resolveContextWindow, type ModelUsage } from "./context-window";
import { applyLongContextChoice, isLongContextModel, isOneMillionContextModel } from "./limits";

/**
 * An undefined window keeps its key, so the model still counts as used and its size is looked up
 * in the built-in table.
 */
const usage = (windows: Record<string, number | undefined>): ModelUsage =>
  Object.fromEntries(Object.entries(windows).map(([id, contextWindow]) => [id, { contextWindow }]));

// With "gpt-5.5-a" and "gpt-5.5-b" both families come out as "gpt", so neither is picked and the
// largest window of the run, 9, wins. A single relative is trusted instead: the dated opus gives 5
// although haiku reports 9. Zero counts as not reported, and an unknown name then ends in null.
test.each<
  [case_: string, usage: ModelUsage | null, modelId: string | null, fallback: string | null, window: number | null]
>([
  ["case and marker", usage({ "claude-sonnet-4-5": 7 }), "Claude-Sonnet-4-5[1M]", null, 7],
  ["an entry without a window", usage({ "glm-4.6": undefined }), "glm-4.6", null, 200_000],
  [
    "the dated name of one relative",
    usage({ "claude-opus-4-5-20251101": 5, "claude-haiku-4-5": 9 }),
    "claude-opus-4-5",
    null,
    5,
  ],
  ["two relatives", usage({ "gpt-5.5-a": 5, "gpt-5.5-b": 9 }), "gpt-5.5", null, 9],
  ["a new name of the same model", usage({ "deepseek-flash": 5, other: 9 }), "deepseek-v4-flash", null, 5],
  ["no wish", usage({ a: 5, b: 9, "glm-4.6": undefined }), null, null, 200_000],
  ["no usage", {}, "claude-opus-4-5", "claude-haiku-4-5", 200_000],
  ["nothing known", null, "unheard-of", "unheard-of", null],
  ["a window of zero", usage({ "unheard-of": 0 }), "unheard-of", null, null],
])("%s", (_case, modelUsage, modelId, fallback, window) => {
  expect(resolveContextWindow(modelUsage, modelId, fallback)).toBe(window);
});

// Version alone does not decide: "mimo-v2-pro" is listed by its full name, "grok-4.7" is excepted
// from the rule for 4.6 and up, and the size in "k3-256k" rules out the long window.
test.each([
  ["gpt-5.4", true],
  ["gpt-5.4-mini", false],
  ["grok-4.6", true],
  ["grok-4.7", false],
  ["mimo-v2-pro", true],
  ["k3", true],
  ["k3-256k", false],
  ["claude-haiku-4-5-20251001", false],
])("%s may use the long window: %s", (modelId, long) => {
  expect(isLongContextModel(modelId)).toBe(long);
});

// Both conditions must hold: "custom" has no families listed, and "glm-5.1" fits the family "glm-"
// at doubao but lies below the 5.2 that the long window needs.
test("a model has the long window only at a provider that serves it", () => {
  expect(isOneMillionContextModel("deepseek-v4-pro", "deepseek")).toBe(true);
  expect(isOneMillionContextModel("deepseek-v4-pro", "custom")).toBe(false);
  expect(isOneMillionContextModel("glm-5.3", "doubao")).toBe(true);
  expect(isOneMillionContextModel("glm-5.1", "doubao")).toBe(false);
});

// Yes only raises, so 1_050_000 is not cut to 1_000_000. No lowers only windows of a million or
// more, so 128_000 stays. Undefined means no choice and changes nothing.
test.each([
  [200_000, true, 1_000_000],
  [1_050_000, true, 1_050_000],
  [1_050_000, false, 200_000],
  [128_000, false, 128_000],
  [1_050_000, undefined, 1_050_000],
])("a window of %i with the choice %s is %i", (window, choice, result) => {
  expect(applyLongContextChoice(window, choice)).toBe(result);
});
