import type { PhoneChannel } from "../ports";

interface ModelChoice {
  channelId?: string | null | undefined;
  modelId?: string | null | undefined;
}

/** Field by field, so that no key can be among them. */
export const channelItem = (channel: PhoneChannel) => ({
  id: channel.id,
  name: channel.name,
  provider: channel.provider,
  baseUrl: channel.baseUrl,
  enabled: channel.enabled,
  serverManaged: channel.serverManaged,
  managedType: channel.managedType,
  familyId: channel.familyId,
  agentRuntimes: channel.agentRuntimes,
  agentExperimentalEnabled: channel.agentExperimentalEnabled,
  models: channel.models.map(({ id, name, enabled, multiplier, source }) => ({
    id,
    name,
    displayName: name,
    enabled,
    multiplier,
    source,
  })),
});

/** A phone may name what is gone by now, so there is something else to fall back to. */
export function chooseModel(
  channels: readonly Pick<PhoneChannel, "id" | "models">[],
  wanted: ModelChoice,
  fallback: ModelChoice,
): ModelChoice {
  const named = (id: ModelChoice["channelId"]) => channels.find((channel) => channel.id === id);
  const channel = named(wanted.channelId) ?? named(fallback.channelId) ?? channels[0];
  if (!channel) return wanted;
  const models = channel.models.filter(({ enabled }) => enabled);
  const isOffered = (id: ModelChoice["modelId"]) => Boolean(id) && models.some((model) => model.id === id);
  const modelId = [wanted.modelId, fallback.modelId].find(isOffered) ?? models[0]?.id;
  return { channelId: channel.id, modelId };
}
