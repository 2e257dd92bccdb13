import type { Channel, ChannelModel, ChannelModelsResult } from "@riziro/shared/messages";
import { isLongContextModel } from "@riziro/shared/models";
import { describeAddressFault, describeProvider, subscriptionOf } from "@riziro/shared/providers";
import { isSubscription, type ChannelFormValues } from "./form-values";

/** What keeps a form from being saved, in words for its user; null when nothing does. */
export function validateChannelForm(values: ChannelFormValues, hasStoredKey = false): string | null {
  return (
    describeMissingName(values) ?? describeMissingAccess(values, hasStoredKey) ?? describeMissingModel(values.models)
  );
}

export function describeMissingName({ name }: ChannelFormValues): string | null {
  return name.trim() === "" ? "请填写供应商名称" : null;
}

/** What is missing before the provider can be asked anything. */
export function describeMissingAccess(values: ChannelFormValues, hasStoredKey: boolean): string | null {
  if (describeProvider(values.provider)?.login !== "always" && values.baseUrl.trim() === "") return "请填写服务端点";
  if (!hasStoredKey && needsKey(values) && values.apiKey.trim() === "") return "请填写 API Key";
  return null;
}

function describeMissingModel(models: readonly ChannelModel[]): string | null {
  if (models.some(({ enabled }) => enabled)) return null;
  return models.length === 0
    ? "尚未配置模型，请先从供应商获取或手动添加"
    : "尚未启用任何模型，请从可用模型中至少启用一个";
}

export function needsKey(values: ChannelFormValues): boolean {
  return !describeProvider(values.provider)?.keyOptional && !isSubscription(values);
}

/** Blank ones are none: what is missing is another rule's business. */
export function describeAddressFaults({ baseUrl, agentBaseUrl }: ChannelFormValues): {
  baseUrl?: string;
  agentBaseUrl?: string;
} {
  const faultOf = (address: string) => (address.trim() && describeAddressFault(address)) || undefined;
  return { baseUrl: faultOf(baseUrl), agentBaseUrl: faultOf(agentBaseUrl) };
}

/** A stored key belongs to the provider and the way of signing in that it was typed for. */
export function describeOutdatedKey(saved: Channel, values: ChannelFormValues): string | null {
  if (values.apiKey.trim() !== "") return null;
  if (isSubscription(values) && subscriptionOf(saved) !== subscriptionOf(values)) return "请先完成订阅登录";
  const hasChoice = describeProvider(values.provider)?.login === "chosen";
  if (hasChoice && values.credentialMode === "api-key" && saved.credentialMode === "oauth") {
    return "切换 API Key 认证后请填写新的 API Key";
  }
  return values.provider !== saved.provider && needsKey(values) ? "更换供应商后请填写新的 API Key" : null;
}

type ModelSource = NonNullable<ChannelModel["source"]>;

/** Takes over what a provider lists. What the user added by hand stays, also where the list has the same id. */
export function mergeFetchedModels(
  models: readonly ChannelModel[],
  result: Pick<ChannelModelsResult, "success" | "models">,
  source: ModelSource = "fetched",
): readonly ChannelModel[] {
  if (!result.success) return models;
  const kept = models.filter((model) => model.source !== "fetched" && model.source !== "builtin-catalog");
  const keptIds = new Set(kept.map(({ id }) => id));
  const current = new Map(models.map((model) => [model.id, model]));
  const listed = new Map(result.models.map((model) => [model.id, model]));
  const fetched = [...listed.values()]
    .filter(({ id }) => !keptIds.has(id))
    .map((model) => {
      const { enabled = false, context1m } = current.get(model.id) ?? {};
      return { ...model, enabled, ...(context1m !== undefined && { context1m }), source };
    });
  return [...kept, ...fetched];
}

/** Names that tell of another purpose than to talk. Who wants such a model all the same switches it on. */
const OTHER_PURPOSE =
  /(^|[-_/])(embed|embeddings?|bge|rerank|reranker|ocr|tts|whisper|transcribe|transcription|moderation|realtime|dall-e)(?=$|[-_/:])/i;

/** A list this short is switched on whole. */
const shortList = 8;

/**
 * Makes a new channel usable without a choice. Of a long list only the makers' current models are switched on, which
 * are those with the long window; the provider's first ones stand in where none is known.
 */
export function enableFirstModels(models: readonly ChannelModel[]): readonly ChannelModel[] {
  if (models.some(({ enabled }) => enabled)) return models;
  const talking = models.filter(({ id }) => !OTHER_PURPOSE.test(id));
  const current = talking.filter(({ id }) => isLongContextModel(id));
  const chosen = talking.length <= shortList ? talking : (current.length > 0 ? current : talking).slice(0, shortList);
  return models.map((model) => (chosen.includes(model) ? { ...model, enabled: true } : model));
}

/** Adds what the user typed: one model id, or several with blanks or commas between them. */
export function addModels(models: readonly ChannelModel[], text: string): readonly ChannelModel[] {
  const ids = new Set(text.split(/[\s,，;；]+/).filter(Boolean));
  const added = [...ids].map((id): ChannelModel => ({ id, name: id, enabled: true, source: "manual" }));
  return [...models.filter(({ id }) => !ids.has(id)), ...added];
}
