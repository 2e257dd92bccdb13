/*
 * Reads versions out of raw model ids and checks which ids a known name covers. The first table
 * runs its ids through modelName before versionAfter, while the second hands them to matchesModel
 * as they stand.
 */
import { expect, test } from "vitest";
import { matchesModel, modelName, versionAfter } from "./model-name";

// In "claude-sonnet-4-20250514" the "-2" has a digit after it, so the pattern gives it up and 4
// stands alone. In "gpt-4o" a letter touches the 4 itself, which leaves null.
test.each<[id: string, prefix: string, version: number | null]>([
  ["claude-haiku-4-5-20251001", "claude-haiku-", 4.5],
  ["claude-sonnet-4-20250514", "claude-sonnet-", 4],
  ["gpt-5-2025-08-07", "gpt-", 5],
  ["openai/GPT-5.4-mini", "gpt-", 5.4],
  ["gpt-4o-2024-08-06", "gpt-", null],
  ["gpt-35-turbo", "gpt-", null],
  ["gpt-oss-120b", "gpt-", null],
  ["qwen3-235b-a22b-2507", "qwen", 3],
  ["qwen-2.5-72b-instruct", "qwen", 2.5],
  ["qwen3:8b", "qwen", 3],
  ["qwen-72b-chat", "qwen", null],
  ["kimi-k2-0711-preview", "kimi-k", 2],
  ["glm-4-9b-chat", "glm-", 4],
  ["glm-4.6", "glm-", 4.6],
  ["grok-4.20-0309-reasoning", "grok-", 4.2],
  ["MiniMax-M2.7-highspeed", "minimax-m", 2.7],
  ["Claude-Sonnet-4-5[1M]", "claude-sonnet-", 4.5],
])("the version in %s after %s is %s", (id, prefix, version) => {
  expect(versionAfter(prefix, modelName(id))).toBe(version);
});

// What is left after the name must begin with "-" or ".": "k30" leaves "0" and fails.
test.each([
  ["k3", "k3", true],
  ["k3", "k3.1-pro", true],
  ["k3", "k3-256k", true],
  ["k3", "k30", false],
  ["k3", "kimi-k3", false],
])("the name %s speaks about %s: %s", (name, id, matches) => {
  expect(matchesModel({ names: [name] }, id)).toBe(matches);
});
