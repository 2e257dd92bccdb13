/** Channels that the team account gives. Its service replaces them; the person only decides what of them is on. */
import { asText, isRecord, withoutAbsent } from "@riziro/shared";
import type { ChannelModel } from "@riziro/shared/messages";
import { assertUsableChannelUrl, describeProvider } from "@riziro/shared/providers";
import type { SecretBox } from "@riziro/storage/secrets";
import { checkChannelsConfig } from "./check-config";
import { normalizeChannel } from "./normalize-channel";
import type { StoredChannel } from "./stored-channel";

/**
 * The list with `offered` in the place of what the account gave before. What this version does not know is left out, and
 * a channel of the person's own never makes room. Answers the very same list when nothing has changed.
 */
export function withManagedChannels(
  channels: readonly StoredChannel[],
  offered: readonly unknown[],
  secrets: SecretBox,
): readonly StoredChannel[] {
  const own = channels.filter(({ serverManaged }) => !serverManaged);
  const taken = new Set(own.map(({ id }) => id));
  const managed = offered.flatMap((given) => {
    try {
      const before = channels.find(({ id, serverManaged }) => serverManaged && id === Object(given).id);
      const channel = formManagedChannel(given, before, secrets);
      if (taken.has(channel.id)) throw new Error("已有同名 ID 的渠道");
      taken.add(channel.id);
      return [channel];
    } catch (error) {
      console.warn("[渠道管理] 跳过无法识别的官方渠道:", (error as Error).message);
      return [];
    }
  });
  // An answer of which nothing can be used says as little as an empty one.
  if (managed.length === 0) return channels;
  const next = [...own, ...managed];
  const isSame = next.length === channels.length && next.every((channel, index) => channel === channels[index]);
  return isSame ? channels : next;
}

function formManagedChannel(given: unknown, before: StoredChannel | undefined, secrets: SecretBox): StoredChannel {
  if (!isRecord(given)) throw new Error("不是渠道");
  const { id, name, provider, baseUrl, agentBaseUrl, apiKey, models, managedType, familyId, directDataPlane } = given;
  if (describeProvider(asText(provider))?.login === "always") throw new Error("订阅渠道不能由账号提供");
  for (const address of [baseUrl, agentBaseUrl]) if (address) assertUsableChannelUrl(address as string);
  const now = Date.now();
  const channel = normalizeChannel(
    withoutAbsent({
      id,
      name,
      provider,
      baseUrl,
      agentBaseUrl,
      familyId,
      apiKey: encryptedKey(apiKey, before, secrets),
      models: readModels(models, before?.models ?? []),
      enabled: before?.enabled ?? true,
      serverManaged: true,
      managedType: typeof managedType === "string" && managedType ? managedType : "legacy",
      ...(directDataPlane === true && { directDataPlane }),
      createdAt: before?.createdAt ?? now,
      updatedAt: before?.updatedAt ?? now,
    }) as StoredChannel,
  );
  checkChannelsConfig({ version: 1, channels: [channel] });
  if (before && JSON.stringify(channel) === JSON.stringify(before)) return before;
  return { ...channel, updatedAt: now };
}

/** The same key is encrypted differently each time, and would look like a change. */
function encryptedKey(key: unknown, before: StoredChannel | undefined, secrets: SecretBox): string {
  const plain = asText(key);
  try {
    if (before && secrets.decryptToken(before.apiKey) === plain) return before.apiKey;
  } catch {
    // the new one takes its place
  }
  return secrets.encryptToken(plain);
}

function readModels(models: unknown, before: readonly ChannelModel[]): ChannelModel[] {
  const known = new Set<string>();
  return (Array.isArray(models) ? models : [])
    .filter(isRecord)
    .flatMap(({ id, name, enabled, context1m, multiplier }) => {
      if (typeof id !== "string" || !id || known.has(id)) return [];
      known.add(id);
      const chosen = before.find((model) => model.id === id);
      return [
        withoutAbsent({
          id,
          name: typeof name === "string" && name ? name : id,
          enabled: chosen?.enabled ?? enabled !== false,
          multiplier: Number.isFinite(multiplier) ? multiplier : undefined,
          context1m: chosen?.context1m ?? (typeof context1m === "boolean" ? context1m : undefined),
        }) as ChannelModel,
      ];
    });
}
