import { withoutAbsent, type EveryField } from "@riziro/shared";
import type { Channel, ChannelModel } from "@riziro/shared/messages";

/** A channel as it lies in the file. */
export interface StoredChannel extends Omit<Channel, "apiKey" | "hasApiKey"> {
  /** Encrypted: a key, or the record of a subscription's login. Blank when there is none. */
  apiKey: string;
}

/** The whole file. Channels are listed in its order. */
export interface ChannelsConfig {
  version: 1;
  channels: StoredChannel[];
  /** Which of the models that arrive by update were added once; the user may have removed them since. */
  appliedPresetModelUpdates?: string[];
}

/** The only way from a stored channel to a page: field by field, so that nothing else ever slips along. */
export function toPageChannel(channel: StoredChannel): Channel {
  const { id, name, provider, baseUrl, enabled, createdAt, updatedAt } = channel;
  const { serverManaged, managedType, familyId, directDataPlane } = channel;
  const { agentBaseUrl, agentRuntimes, credentialMode, apiProtocol, agentExperimentalEnabled } = channel;
  const models = channel.models.map(({ id, name, enabled, context1m, source, multiplier }) =>
    withoutAbsent({ id, name, enabled, context1m, source, multiplier } satisfies EveryField<ChannelModel>),
  );
  return withoutAbsent({
    id,
    name,
    provider,
    baseUrl,
    apiKey: "" as const,
    hasApiKey: channel.apiKey !== "",
    models,
    enabled,
    createdAt,
    updatedAt,
    serverManaged,
    managedType,
    familyId,
    directDataPlane,
    agentBaseUrl,
    agentRuntimes,
    credentialMode,
    apiProtocol,
    agentExperimentalEnabled,
  } satisfies EveryField<Channel>);
}
