import type { Api, Model } from "@earendil-works/pi-ai";
import type { RunCredentials } from "@riziro/agent-core/contract";
import {
  applyLongContextChoice,
  builtinModelLimits,
  DEFAULT_CONTEXT_WINDOW,
  DEFAULT_OUTPUT_LIMIT,
  isOneMillionContextModel,
  LONG_CONTEXT_WINDOW,
} from "@riziro/shared/models";
import { resolveProviderProtocol, type WireProtocol } from "@riziro/shared/protocols";
import {
  assertUsableChannelUrl,
  describeProvider,
  habitsOfModel,
  isAnthropicAddress,
  isOpenAiAddress,
  isOpenRouterAddress,
  loadingTimeMs,
  normalizeAddress,
  normalizeAnthropicBaseUrl,
  normalizeOpenAiBaseUrl,
  openAiRootOf,
  outputLimitField,
  resolveGeminiRoot,
  takesCacheMarks,
} from "@riziro/shared/providers";
import { hasQwenSwitch, isMistralEffortModel, isMistralReasoningModel } from "@riziro/shared/reasoning";
import { loadCatalog } from "../library/load";
import { findPiCatalogModel, withoutLongContextMarker } from "./catalog";
import { COMPAT_OF_ENCODINGS, resolveReasoning, type Reasoning } from "./reasoning";

interface ModelChoice {
  model: string;
  credentials: Pick<RunCredentials, "provider" | "baseUrl" | "apiProtocol">;
  reasoningLevel?: string | undefined;
  context1m?: boolean | undefined;
}

export interface DescribedModel {
  entry: Omit<Model<Api>, "provider"> & { api: WireProtocol | "openai-codex-responses" };
  reasoning: Reasoning;
  /** Nobody knows how much may be written at once, so the service shall decide. */
  hasOpenEnd: boolean;
}

const LONGEST_OUTPUT = 131_072;

const FREE = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };

/** A channel's model in the library's terms. */
export async function describeModel(choice: ModelChoice): Promise<DescribedModel> {
  const { provider, baseUrl: address, apiProtocol } = choice.credentials;
  const id = withoutLongContextMarker(choice.model) || "default";
  if (describeProvider(provider)?.login === "always") return describeCodexModel(id, choice);
  const api = resolveProviderProtocol(provider, address, apiProtocol);
  const baseUrl = resolvePiBaseUrl(address, provider, api);
  const known = await findPiCatalogModel(provider, id);
  const limits = builtinModelLimits(id);
  const reasoning = resolveReasoning(id, api, choice, known !== undefined);
  const contextWindow = contextWindowOf(choice, known?.contextWindow ?? limits?.contextWindow);
  const thinks = canThink(id, api, known);
  // Gateways serve a model with less than its maker does, and nobody writes more than that at once.
  const outputLimit = Math.min(known?.maxTokens ?? limits?.outputLimit ?? DEFAULT_OUTPUT_LIMIT, LONGEST_OUTPUT);

  const entry = {
    id,
    name: id,
    api,
    baseUrl,
    reasoning: thinks,
    thinkingLevelMap: thinks ? (reasoning.encoding?.effortMap ?? known?.thinkingLevelMap) : undefined,
    compat: {
      // What the catalog says of one protocol means nothing in another.
      ...(known?.api === api && compatAt(baseUrl, known)),
      ...(api === "openai-completions" && compatOfOpenAiSpeakers(provider, baseUrl, id)),
      ...(api === "anthropic-messages" && {
        ...(!isAnthropicAddress(baseUrl) && { supportsEagerToolInputStreaming: false }),
        // Otherwise the library sends unsigned thoughts back as if they had been said.
        allowEmptySignature: !habitsOfModel(id).signsThoughts,
      }),
      ...(reasoning.encoding && COMPAT_OF_ENCODINGS[reasoning.encoding.kind]),
    },
    input: known?.input ?? ["text", "image"],
    cost: known?.cost ?? FREE,
    contextWindow,
    maxTokens: Math.min(outputLimit, contextWindow),
  } satisfies DescribedModel["entry"];
  return {
    entry,
    reasoning: thinks ? reasoning : { level: "off", encoding: undefined },
    // A server of one's own has the window that its memory allows. Only Anthropic's protocol demands a limit.
    hasOpenEnd: api !== "anthropic-messages" && ((!known && !limits) || loadingTimeMs(provider) !== undefined),
  };
}

/** A subscription has the models that the library lists for it, and no others. */
async function describeCodexModel(id: string, choice: ModelChoice): Promise<DescribedModel> {
  const catalog = (await loadCatalog()).getBuiltinModels("openai-codex");
  const known = catalog.find((model) => model.id === id);
  if (!known) {
    const ids = catalog.map((model) => model.id).join("、");
    throw new Error(`所选 ChatGPT (Codex) 模型不在当前目录中，请重新读取 Codex 模型目录并选择模型。可用 ID：${ids}`);
  }
  const { provider: _, ...entry } = known;
  return {
    entry: {
      ...entry,
      contextWindow: choice.context1m ? Math.max(entry.contextWindow, LONG_CONTEXT_WINDOW) : entry.contextWindow,
    },
    reasoning: { level: resolveReasoning(id, "openai-responses", choice, true).level, encoding: undefined },
    hasOpenEnd: false,
  };
}

/** The root that the library puts its paths behind. */
function resolvePiBaseUrl(typed: string, provider: string, transport: WireProtocol): string {
  const address = normalizeAddress(typed);
  if (!address) throw new Error(`渠道 ${provider} 缺少 Base URL`);
  assertUsableChannelUrl(address);
  switch (transport) {
    case "anthropic-messages":
      return normalizeAnthropicBaseUrl(address);
    case "google-generative-ai":
      return `${resolveGeminiRoot(address)}/v1beta`;
    case "mistral-conversations":
      return normalizeOpenAiBaseUrl(address).replace(/\/v\d+$/i, "");
    default:
      return openAiRootOf(provider, address);
  }
}

function contextWindowOf({ model, credentials, context1m }: ModelChoice, known = DEFAULT_CONTEXT_WINDOW): number {
  const id = withoutLongContextMarker(model);
  const isLong = id !== model || isOneMillionContextModel(id, credentials.provider);
  // Gateways serve DeepSeek's models with less than their maker does.
  const base = !isLong && isOneMillionContextModel(id, "deepseek") ? DEFAULT_CONTEXT_WINDOW : known;
  return applyLongContextChoice(isLong ? Math.max(base, LONG_CONTEXT_WINDOW) : base, context1m);
}

function canThink(id: string, transport: WireProtocol, known: Model<Api> | undefined): boolean {
  if (transport === "mistral-conversations" && !isMistralReasoningModel(id)) return isMistralEffortModel(id);
  return known?.reasoning ?? true;
}

/**
 * What makers try out with their newest models they take only under their own address: system messages between the
 * others, tools that come later, an effort for each message. Gateways refuse it. The rest is about the model.
 */
function compatAt(baseUrl: string, { api, baseUrl: home, compat = {} }: Model<Api>): object {
  if (URL.canParse(home) && new URL(home).host === new URL(baseUrl).host) return compat;
  const isOfModel = (name: string) =>
    api === "openai-completions"
      ? !name.startsWith("supportsMidConvo")
      : name === "forceAdaptiveThinking" || name === "supportsTemperature";
  return Object.fromEntries(Object.entries(compat).filter(([name]) => isOfModel(name)));
}

/** Most who speak OpenAI's protocol refuse a request with its newer words. */
function compatOfOpenAiSpeakers(provider: string, baseUrl: string, id: string) {
  const isOpenRouter = isOpenRouterAddress(baseUrl);
  return {
    maxTokensField: outputLimitField(baseUrl, id),
    ...(!isOpenRouter &&
      !isOpenAiAddress(baseUrl) && {
        supportsLongCacheRetention: false,
        supportsDeveloperRole: false,
        supportsStore: false,
      }),
    // The library knows it by the name of its provider, which here is ours.
    ...(takesCacheMarks(baseUrl, id) && { cacheControlFormat: "anthropic" as const }),
    ...(hasQwenSwitch(provider, baseUrl, id) && { thinkingFormat: "qwen" as const, supportsReasoningEffort: false }),
  };
}
