import { isRecord } from "@riziro/shared";
import { resolveProviderProtocol, type ChannelApiProtocol, type WireProtocol } from "@riziro/shared/protocols";
import {
  buildReasoningCapability,
  isEffortLevel,
  lowestEffortWireValue,
  resolveReasoningProfile,
  USUAL_EFFORT,
  type EffortLevel,
  type EncodingKind,
  type ReasoningCapability,
  type ReasoningEncoding,
} from "@riziro/shared/reasoning";
import { loadCatalog } from "../library/load";
import { findPiCatalogModel, withoutLongContextMarker } from "./catalog";

type Body = Record<string, unknown>;

/** How hard a model shall think, and how its protocol writes that, where we know the model. */
export interface Reasoning {
  level: EffortLevel;
  encoding: ReasoningEncoding | undefined;
}

export function resolveReasoning(
  modelId: string,
  transport: WireProtocol,
  { reasoningLevel: wish }: { reasoningLevel?: string | undefined },
  isInCatalog: boolean,
): Reasoning {
  const profile = resolveReasoningProfile({ modelId, transport });
  // A model that nobody knows may refuse a request that speaks of thinking, so it is only told what somebody chose.
  const level = isEffortLevel(wish) ? wish : profile || isInCatalog ? USUAL_EFFORT : "off";
  return { level: profile?.normalize(level) ?? level, encoding: profile?.encodings[transport] };
}

/** The switches with which the library writes an encoding itself. */
export const COMPAT_OF_ENCODINGS: Readonly<Partial<Record<EncodingKind, object>>> = {
  "adaptive-effort": { forceAdaptiveThinking: true },
  "openai-reasoning-effort": { supportsReasoningEffort: true },
  "qwen-thinking-effort": { supportsReasoningEffort: true, thinkingFormat: "qwen" },
  "zai-thinking-effort": {
    supportsDeveloperRole: false,
    supportsReasoningEffort: true,
    thinkingFormat: "zai",
    zaiToolStream: true,
  },
};

/** Writes into a request what the library has no switch for. */
export function encodeReasoning(body: unknown, transport: WireProtocol, { level, encoding }: Reasoning): unknown {
  if (!encoding || !isRecord(body)) return body;
  const value = encoding.effortMap[level];
  if (transport === "anthropic-messages" && encoding.kind === "deepseek-output-effort") {
    if (level === "off") return { ...without(body, "output_config"), thinking: { type: "disabled" } };
    return value ? { ...body, thinking: { type: "enabled" }, output_config: { effort: value } } : body;
  }
  if (transport === "mistral-conversations" && encoding.kind === "provider-toggle") {
    const plain = without(body, "promptMode", "prompt_mode", "reasoningEffort", "reasoning_effort");
    if (level === "off") return plain;
    const isSnakeCase = Object.keys(body).some((key) => key.includes("_"));
    return value ? { ...plain, [isSnakeCase ? "reasoning_effort" : "reasoningEffort"]: value } : body;
  }
  if (transport === "openai-responses" && encoding.kind === "openai-reasoning-effort") {
    // "off" is no word of the protocol: without a name of its own it is said by saying nothing.
    const effort = value === undefined && level !== "off" ? level : value;
    const reasoning = isRecord(body["reasoning"]) ? without(body["reasoning"], "mode") : {};
    return effort ? { ...body, reasoning: { ...reasoning, effort } } : body;
  }
  return body;
}

/** For ChatGPT's models, which always think: their summaries are all that a person sees of it. */
export function forceResponsesReasoningEffort(body: unknown, modelId: string, level: EffortLevel): unknown {
  if (!isRecord(body)) return body;
  const reasoning = isRecord(body["reasoning"]) ? body["reasoning"] : {};
  const profile = resolveReasoningProfile({ modelId, transport: "openai-responses" });
  const mapped = profile?.encodings["openai-responses"]?.effortMap[level];
  const lowest = () => (profile && lowestEffortWireValue(profile, "openai-responses")) ?? "low";
  // For a model that we do not know, the library has chosen by its catalog.
  const effort = mapped === null ? lowest() : (mapped ?? reasoning["effort"] ?? lowest());
  return { ...body, reasoning: { ...reasoning, effort, summary: "detailed" } };
}

function without(record: Body, ...keys: string[]): Body {
  return Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)));
}

/** The levels that a person may choose from for a model on this runtime. */
export async function resolvePiThinkingCapability(
  provider: string,
  model: string,
  baseUrl?: string,
  apiProtocol?: ChannelApiProtocol,
): Promise<ReasoningCapability | null> {
  const modelId = withoutLongContextMarker(model);
  if (!modelId) return null;
  const transport = resolveProviderProtocol(provider, baseUrl, apiProtocol);
  const profile = resolveReasoningProfile({ modelId, transport });
  const known = await findPiCatalogModel(provider, modelId);
  const { getSupportedThinkingLevels } = await loadCatalog();
  return buildReasoningCapability({
    profile,
    encoding: profile?.encodings[transport],
    catalog: known && { reasoning: getSupportedThinkingLevels(known), thinkingLevelMap: known.thinkingLevelMap },
  });
}
