/** How Chat asks a model to think, or not to. */
import { matchesModel, modelName } from "../models";
import { describeProvider, isDashScopeAddress } from "../providers";
import { CLAUDE_ADAPTIVE_MODELS, QWEN_WITH_SWITCH } from "./model-families";

/** How a request of Chat mode asks for thinking in Anthropic's protocol, and how it asks for none. */
interface AnthropicThinkingPolicy {
  readonly mode: "effort-based-max" | "adaptive-only" | "adaptive-preferred" | "manual-only" | "none";
  readonly disableStrategy: "explicit-disabled" | "omit-field";
}

export function resolveAnthropicThinkingPolicy(provider: string, modelId: string): AnthropicThinkingPolicy {
  const name = modelName(modelId);
  if (/^deepseek-(?:v4|flash|pro)(?![a-z\d])/.test(name)) {
    return { mode: "effort-based-max", disableStrategy: "explicit-disabled" };
  }
  if (describeProvider(provider)?.thinksUnasked) return { mode: "none", disableStrategy: "omit-field" };
  if (/^claude-(?:opus|sonnet)-4[-.]6(?!\d)/.test(name)) {
    return { mode: "adaptive-preferred", disableStrategy: "explicit-disabled" };
  }
  if (CLAUDE_ADAPTIVE_MODELS.some((models) => matchesModel(models, name))) {
    return { mode: "adaptive-only", disableStrategy: "omit-field" };
  }
  return { mode: "manual-only", disableStrategy: "explicit-disabled" };
}

/** These models think until "enable_thinking" says no, and then answer only in streams. No other service knows it. */
export function hasQwenSwitch(provider: string, address: string, modelId: string): boolean {
  const isTheirMaker = [address, describeProvider(provider)?.baseUrl ?? ""].some(isDashScopeAddress);
  return isTheirMaker && matchesModel(QWEN_WITH_SWITCH, modelName(modelId));
}
