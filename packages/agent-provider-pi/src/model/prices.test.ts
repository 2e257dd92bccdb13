/*
 * Guards the prices of cached tokens that findPrice fills in, by charging a million tokens of one
 * kind at a time and comparing the totals.
 */
import { expect, test } from "vitest";
import { findPrice } from "./prices";

const MILLION = 1_000_000;

test.each([
  ["custom", "glm-4.7"],
  ["custom", "kimi-k2.5"],
  ["custom", "deepseek-chat"],
  ["anthropic", "claude-sonnet-4-5"],
])("cached tokens of %s/%s cost something, and no more than others", async (provider, model) => {
  const priceOf = (await findPrice(provider, model))!;
  const input = priceOf({ input_tokens: MILLION });
  const cached = priceOf({ cache_read_input_tokens: MILLION });
  expect(cached).toBeGreaterThan(0);
  expect(cached).toBeLessThanOrEqual(input);
  // Equal where the catalog has 0 for writing, as the input price then stands in.
  expect(priceOf({ cache_creation_input_tokens: MILLION })).toBeGreaterThanOrEqual(input);
});
