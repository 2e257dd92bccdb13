import { matchesModel, modelName, type ModelRule } from "../models";
import type { WireProtocol } from "../protocols";
import * as profiles from "./profiles";
import type { ReasoningProfile } from "./reasoning-profile";

/** The "pro" models take only the upper levels, which the catalog of models knows, and the "chat" models none. */
const GPT_WITHOUT_PROFILE = /-(?:pro|chat)(?:-|$)/;

const MISTRAL_EFFORT_MODELS: ModelRule = {
  matches: (name) =>
    ["mistral-small-2603", "mistral-small-latest", "zai-glm-5-2"].includes(name) || name.startsWith("mistral-medium-"),
};

/** Of Mistral's large models only the newer ones think. */
const MISTRAL_REASONING_MODELS: ModelRule = {
  matches: (name) => /^(?:magistral-|mistral-large-(?:latest|[4-9])(?:-|$)|zai-glm-5-[3-9])/.test(name),
};

/** Which members of the family do not think, their entries in the catalog of models say. */
const MISTRAL_FAMILY: ModelRule = { matches: (name) => /^mistral-(?:large-|small-|medium)/.test(name) };

export const CLAUDE_ADAPTIVE_MODELS: readonly ModelRule[] = [
  { prefix: "claude-opus-", minVersion: 4.6 },
  { prefix: "claude-sonnet-", minVersion: 4.6 },
  { prefix: "claude-haiku-", minVersion: 5.5 },
  { prefix: "claude-fable-", minVersion: 5 },
];

/** Qwen's models that think or do not, as they are told. Some can only do the one or the other. */
export const QWEN_WITH_SWITCH: ModelRule = {
  matches: (name) =>
    /^qwen(?:[3-9]|-(?:plus|flash|turbo))/.test(name) && !/thinking|instruct|coder|preview|omni/.test(name),
};

/** Which models a reasoning profile is for. The first row that matches counts. */
export const REASONING_MODEL_FAMILIES: readonly (readonly [models: ModelRule, profile: ReasoningProfile])[] = [
  [{ prefix: "gpt-", minVersion: 6, except: GPT_WITHOUT_PROFILE }, profiles.GPT_6_PROFILE],
  [{ prefix: "gpt-", minVersion: 5.6, except: GPT_WITHOUT_PROFILE }, profiles.GPT_5_MAX_PROFILE],
  [{ prefix: "gpt-", minVersion: 5, except: GPT_WITHOUT_PROFILE }, profiles.GPT_5_STANDARD_PROFILE],
  [{ matches: (name) => /^o[1-9](?:-|$)/.test(name) }, profiles.O_SERIES_PROFILE],
  [{ names: ["claude-haiku-5-5", "claude-haiku-5.5"] }, profiles.CLAUDE_HAIKU_55_PROFILE],
  [{ names: ["claude-opus-5-5", "claude-opus-5.5"] }, profiles.CLAUDE_OPUS_55_PROFILE],
  [{ names: ["claude-sonnet-5-5", "claude-sonnet-5.5"] }, profiles.CLAUDE_NATIVE_MEDIUM_PROFILE],
  [{ names: ["claude-fable-5-2", "claude-fable-5.2"] }, profiles.CLAUDE_NATIVE_MEDIUM_PROFILE],
  ...CLAUDE_ADAPTIVE_MODELS.map((models) => [models, profiles.CLAUDE_NATIVE_PROFILE] as const),
  [{ names: ["deepseek-flash", "deepseek-v4-flash", "deepseek-v4.1-flash"] }, profiles.DEEPSEEK_V4_FLASH_PROFILE],
  [{ names: ["deepseek-v4-pro", "deepseek-pro"] }, profiles.DEEPSEEK_V4_PRO_PROFILE],
  [{ prefix: "kimi-k", minVersion: 3 }, profiles.KIMI_K3_PROFILE],
  [{ names: ["k3", "kimi-for-coding"] }, profiles.KIMI_K3_PROFILE],
  [{ names: ["kimi-k2.7"] }, profiles.KIMI_K2_7_PROFILE],
  [{ names: ["kimi-k2.6"] }, profiles.KIMI_K2_6_PROFILE],
  [{ prefix: "glm-", minVersion: 5.3 }, profiles.GLM_5_3_PROFILE],
  [{ prefix: "glm-", minVersion: 5.2 }, profiles.GLM_5_2_PROFILE],
  [{ prefix: "glm-", except: /preview/ }, profiles.GLM_LEGACY_PROFILE],
  [{ prefix: "grok-", minVersion: 4.6 }, profiles.GROK_4_6_PROFILE],
  [{ prefix: "grok-", minVersion: 4.5 }, profiles.GROK_4_5_PROFILE],
  [{ prefix: "grok-", minVersion: 4.3 }, profiles.GROK_4_3_PROFILE],
  [{ names: ["gemini-4-hydrogen"] }, profiles.GEMINI_4_HYDROGEN_PROFILE],
  [{ names: ["gemini-4-carbon", "gemini-4-argon"] }, profiles.GEMINI_4_PROFILE],
  [{ names: ["qwen4-max-preview"] }, profiles.QWEN_4_MAX_PREVIEW_PROFILE],
  [{ names: ["qwen4-max"] }, profiles.QWEN_4_PROFILE],
  [{ names: ["minimax-m3.1-flash"] }, profiles.MINIMAX_FLASH_PROFILE],
  [{ prefix: "qwen", minVersion: 3.8 }, profiles.QWEN_3_8_PROFILE],
  [{ prefix: "qwen", minVersion: 3 }, profiles.QWEN_TOGGLE_PROFILE],
  [{ prefix: "mimo-v", minVersion: 2.5 }, profiles.MIMO_TOGGLE_PROFILE],
  [MISTRAL_EFFORT_MODELS, profiles.MISTRAL_EFFORT_PROFILE],
  [MISTRAL_FAMILY, profiles.MISTRAL_REASONING_PROFILE],
  [MISTRAL_REASONING_MODELS, profiles.MISTRAL_REASONING_PROFILE],
];

/** The profile of a model, or null when the model has none or it does not tell how this protocol writes a level. */
export function resolveReasoningProfile(model: {
  readonly modelId: string;
  readonly transport: WireProtocol;
}): ReasoningProfile | null {
  const name = modelName(model.modelId);
  const profile = REASONING_MODEL_FAMILIES.find(([models]) => matchesModel(models, name))?.[1];
  return profile?.encodings[model.transport] ? profile : null;
}

/** Mistral's models that think when a request asks for it. */
export function isMistralEffortModel(modelId: string): boolean {
  return matchesModel(MISTRAL_EFFORT_MODELS, modelName(modelId));
}

/** Mistral's models that always think. */
export function isMistralReasoningModel(modelId: string): boolean {
  return matchesModel(MISTRAL_REASONING_MODELS, modelName(modelId));
}
