/** What depends on the service at an address and on its model, whatever the channel calls its provider. */
import { matchesModel, modelName, type ModelRule } from "../models";
import { splitAddress } from "./address";
import { describeProvider, type QuotaService } from "./directory";

const isHostBelow = (address: string, domain: string) => `.${splitAddress(address).host}`.endsWith(`.${domain}`);

export const isOpenAiAddress = (address: string): boolean => isHostBelow(address, "openai.com");
export const isOpenRouterAddress = (address: string): boolean => isHostBelow(address, "openrouter.ai");
export const isAnthropicAddress = (address: string): boolean => isHostBelow(address, "anthropic.com");
export const isDashScopeAddress = (address: string): boolean => isHostBelow(address, "aliyuncs.com");

/** Claude reads again only what a request marks, also behind this gateway, which finds out the same of all others itself. */
export const takesCacheMarks = (address: string, modelId: string): boolean =>
  isOpenRouterAddress(address) && /^~?anthropic\//.test(modelId);

const OPENAI_MODELS_THAT_THINK: readonly ModelRule[] = [
  { prefix: "gpt-", minVersion: 5 },
  { matches: (name) => /^o[1-9](?:-|$)/.test(name) },
];

/**
 * The name of an answer's limit in OpenAI's older protocol. OpenAI's models that think refuse the old name, also behind
 * a gateway, and many other services know no other.
 */
export function outputLimitField(address: string, modelId: string): "max_tokens" | "max_completion_tokens" {
  const thinks = OPENAI_MODELS_THAT_THINK.some((models) => matchesModel(models, modelName(modelId)));
  return thinks || isOpenAiAddress(address) ? "max_completion_tokens" : "max_tokens";
}

/** Who can tell how much of a channel's plan is left. */
export function quotaServiceOf({ provider, baseUrl }: { provider: string; baseUrl: string }): QuotaService | undefined {
  const own = describeProvider(provider)?.quota;
  // The keys of this subscription work under other names of providers too.
  return own ?? (/^https:\/\/api\.kimi\.com\/coding(\/|$)/i.test(baseUrl.trim()) ? "kimi-coding" : undefined);
}
