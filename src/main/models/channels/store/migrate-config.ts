import type { ChannelModel } from "@riziro/shared/messages";
import { describeProvider, parseOAuthCredentials, type ProviderId } from "@riziro/shared/providers";
import { isEncryptedToken, type SecretBox } from "@riziro/storage/secrets";
import { normalizeChannel } from "./normalize-channel";
import type { ChannelsConfig, StoredChannel } from "./stored-channel";

const GLM: ChannelModel = { id: "glm-5.3", name: "GLM-5.3", enabled: false };

/** Models that came out after channels had been made. Each update is applied once and under its name. */
const PRESET_MODEL_UPDATES: Readonly<Record<string, Partial<Record<ProviderId, readonly ChannelModel[]>>>> = {
  "glm-5.3-candidates-v1": {
    zhipu: [GLM],
    "zhipu-coding": [GLM],
    "zhipu-coding-team": [GLM],
    doubao: [GLM],
    "opencode-go-openai": [GLM],
    "ark-coding-plan": [GLM],
  },
};

/** Brings a file of any earlier version up to date. Answers the very same record when it is. */
export function migrateConfig(config: ChannelsConfig, secrets: SecretBox): ChannelsConfig {
  const channels = config.channels.map((channel) =>
    inferCredentialMode(protectKey(normalizeChannel(channel), secrets), secrets),
  );
  const isSame = channels.every((channel, index) => channel === config.channels[index]);
  return applyPresetModelUpdates(isSame ? config : { ...config, channels });
}

/** Early versions stored keys as they were typed. */
export function hasOpenKey({ apiKey }: StoredChannel): boolean {
  return apiKey !== "" && !isEncryptedToken(apiKey);
}

function protectKey(channel: StoredChannel, secrets: SecretBox): StoredChannel {
  if (!hasOpenKey(channel)) return channel;
  const key = keyOrNone(channel, secrets);
  return key ? { ...channel, apiKey: secrets.encryptToken(key) } : channel;
}

function inferCredentialMode(channel: StoredChannel, secrets: SecretBox): StoredChannel {
  if (describeProvider(channel.provider)?.login !== "chosen" || channel.credentialMode) return channel;
  const key = keyOrNone(channel, secrets);
  if (key === undefined) return channel;
  return normalizeChannel({ ...channel, credentialMode: parseOAuthCredentials(key) ? "oauth" : "api-key" });
}

/** Undefined when this machine cannot read it; then the channel stays as it is until the user gives a new key. */
function keyOrNone({ apiKey }: StoredChannel, secrets: SecretBox): string | undefined {
  try {
    return secrets.decryptToken(apiKey);
  } catch {
    return undefined;
  }
}

function applyPresetModelUpdates(config: ChannelsConfig): ChannelsConfig {
  const applied = config.appliedPresetModelUpdates ?? [];
  const pending = Object.entries(PRESET_MODEL_UPDATES).filter(([name]) => !applied.includes(name));
  if (pending.length === 0) return config;
  const channels = config.channels.map((channel) => {
    const known = new Set(channel.models.map(({ id }) => id));
    const added = pending
      .flatMap(([, models]) => models[channel.provider as ProviderId] ?? [])
      .filter(({ id }) => !known.has(id));
    return added.length > 0 ? { ...channel, models: [...channel.models, ...added] } : channel;
  });
  return { ...config, channels, appliedPresetModelUpdates: [...applied, ...pending.map(([name]) => name)] };
}
