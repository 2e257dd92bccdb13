/** What may change about a channel, and how. What pages send is checked here before anything is formed from it. */
import { withoutAbsent, type EveryField } from "@riziro/shared";
import type { ChannelChanges, ChannelModel } from "@riziro/shared/messages";
import { assertUsableChannelUrl, describeProvider, parseOAuthCredentials } from "@riziro/shared/providers";
import type { SecretBox } from "@riziro/storage/secrets";
import { checkChannelsConfig } from "./check-config";
import { normalizeChannel } from "./normalize-channel";
import type { StoredChannel } from "./stored-channel";

type Fields = Partial<Omit<StoredChannel, "apiKey">>;

/** Who decides about a channel that the account gives. */
const DECIDED_BY = {
  name: "account",
  provider: "account",
  baseUrl: "account",
  agentBaseUrl: "account",
  agentRuntimes: "account",
  credentialMode: "account",
  agentExperimentalEnabled: "account",
  apiProtocol: "person",
  models: "person",
  enabled: "person",
} satisfies EveryField<ChannelChanges, "apiKey">;

export function formNewChannel(
  input: ChannelChanges,
  identity: Pick<StoredChannel, "id" | "createdAt" | "updatedAt">,
  secrets: SecretBox,
): StoredChannel {
  const fields = changedFields(input);
  const key = typedKey(input) ?? "";
  if (hasLogin(fields.provider) && fields.credentialMode === "oauth") demandXaiLogin(key);
  return settle({ ...identity, ...fields, apiKey: secrets.encryptToken(key) } as StoredChannel);
}

export function changeChannel(
  stored: StoredChannel,
  changes: ChannelChanges,
  updatedAt: number,
  secrets: SecretBox,
): StoredChannel {
  const key = typedKey(changes);
  const wanted = changedFields(changes);
  const fields = stored.serverManaged ? managedFields(stored, wanted, key) : wanted;

  const next: StoredChannel = { ...stored, ...fields, updatedAt };
  const isOtherProvider = next.provider !== stored.provider;
  const isElsewhere = isOtherProvider || next.baseUrl !== stored.baseUrl;
  if (isElsewhere && fields.agentBaseUrl === undefined) delete next.agentBaseUrl;
  if (hasLogin(next.provider)) checkXaiCredential(stored, next, key, secrets);

  if (key !== undefined) {
    next.apiKey = secrets.encryptToken(key);
  } else if (isOtherProvider && stored.apiKey) {
    // A key is for the provider that gave it out, and for nobody else.
    if (!describeProvider(next.provider)?.keyOptional) throw new Error("更换供应商后请填写新的 API Key");
    next.apiKey = "";
  }
  return settle(next);
}

/** The provider's channels hold a key or a login, as the person has chosen. */
const hasLogin = (provider = "") => describeProvider(provider)?.login === "chosen";

/** Undefined leaves the key as it is, "" removes it. */
function typedKey({ apiKey }: ChannelChanges): string | undefined {
  if (apiKey === null) return "";
  return (typeof apiKey === "string" && apiKey.trim()) || undefined;
}

function changedFields(changes: ChannelChanges): Fields {
  const { name, provider, baseUrl, models, enabled, agentBaseUrl, agentRuntimes } = changes;
  const { credentialMode, apiProtocol, agentExperimentalEnabled } = changes;
  for (const address of [baseUrl, agentBaseUrl]) {
    if (typeof address === "string" && address.trim()) assertUsableChannelUrl(address);
  }
  return withoutAbsent({
    name,
    provider,
    baseUrl,
    models: models?.map((model) => formModel(model)),
    enabled,
    agentBaseUrl,
    agentRuntimes,
    credentialMode,
    apiProtocol,
    agentExperimentalEnabled,
  } satisfies EveryField<ChannelChanges, "apiKey">);
}

function formModel({ id, name, enabled, context1m, source }: ChannelModel): ChannelModel {
  return withoutAbsent({ id, name, enabled, context1m, source } satisfies EveryField<ChannelModel, "multiplier">);
}

/** Checked before it is stored, since one bad record would make the whole file unreadable. */
function settle(channel: StoredChannel): StoredChannel {
  checkChannelsConfig({ version: 1, channels: [channel] });
  return normalizeChannel(channel);
}

/** Of a channel that the account gives, the user decides only what is on. */
function managedFields(stored: StoredChannel, wanted: Fields, key: string | undefined): Fields {
  if (
    key !== undefined ||
    Object.keys(wanted).some((name) => DECIDED_BY[name as keyof typeof DECIDED_BY] === "account")
  ) {
    throw new Error("官方渠道由平台统一管理，不可修改");
  }
  if (!wanted.models) return wanted;
  const byId = new Map(wanted.models.map((model) => [model.id, model]));
  const models = stored.models.map((model) => {
    const { name, source, enabled, context1m } = byId.get(model.id) ?? {};
    if (enabled === undefined || name !== model.name || source !== model.source) throw catalogRefusal();
    return withoutAbsent({ ...model, enabled, context1m });
  });
  if (wanted.models.length !== models.length) throw catalogRefusal();
  return { ...wanted, models };
}

const catalogRefusal = () => new Error("官方渠道不可修改模型目录，仅可控制启用/停用和 1M 偏好");

/** A subscription's login and a key are two things: neither may stand where the other is expected. */
function checkXaiCredential(
  stored: StoredChannel,
  next: StoredChannel,
  key: string | undefined,
  secrets: SecretBox,
): void {
  const wasXai = stored.provider === next.provider;
  if (wasXai && !key && next.credentialMode === stored.credentialMode) return;
  if (next.credentialMode === "oauth") {
    demandXaiLogin(key ?? (wasXai ? secrets.decryptToken(stored.apiKey) : ""));
  } else if (wasXai && stored.credentialMode === "oauth" && !key) {
    throw new Error("从 xAI 订阅切换到 API Key 前，请填写新的 xAI API Key");
  }
}

function demandXaiLogin(credential: string): void {
  if (!parseOAuthCredentials(credential)) throw new Error("xAI OAuth 渠道必须先完成订阅登录");
}
