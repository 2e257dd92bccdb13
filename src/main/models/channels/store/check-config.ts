/*
 * Decides whether a value can be taken as a channels configuration, and throws otherwise. Small
 * predicates are combined into one table per kind of record, and hasFields walks a table against a
 * value. checkChannelsConfig goes from the outside in: the configuration, its channels, then the
 * models of each channel, where every step relies on the one before having passed.
 */
import type { EveryField } from "@riziro/shared";
import type { ChannelModel } from "@riziro/shared/messages";
import { isProviderId } from "@riziro/shared/providers";
import { AGENT_RUNTIME_IDS } from "@riziro/shared/sessions";
import type { ChannelsConfig, StoredChannel } from "./stored-channel";

type Check = (value: unknown) => boolean;

const isText: Check = (value) => typeof value === "string";
const isFlag: Check = (value) => typeof value === "boolean";
/**
 * Number.isFinite converts nothing, so a numeric string is refused along with NaN and Infinity.
 */
const isTime: Check = Number.isFinite;
/** Only the team account's service gives it, and knows its form. */
const isAnything: Check = () => true;
const isId: Check = (value) => isText(value) && value !== "";
const isOneOf =
  (...allowed: unknown[]): Check =>
  (value) =>
    allowed.includes(value);
const isListOf =
  (check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every(check);
/**
 * Absent and undefined pass, but null does not.
 */
const isOptional =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value);

/**
 * Of the channels this asks only that they are a list; their contents are checked in a later step.
 */
const configFields = {
  version: isOneOf(1),
  channels: Array.isArray,
  appliedPresetModelUpdates: isOptional(isListOf(isText)),
} satisfies EveryField<ChannelsConfig>;

const channelFields = {
  id: isId,
  name: isText,
  provider: isProviderId,
  baseUrl: isText,
  apiKey: isText,
  enabled: isFlag,
  models: Array.isArray,
  createdAt: isTime,
  updatedAt: isTime,
  serverManaged: isOptional(isFlag),
  managedType: isAnything,
  familyId: isAnything,
  directDataPlane: isAnything,
  agentBaseUrl: isOptional(isText),
  agentRuntimes: isOptional(isListOf(isOneOf(...AGENT_RUNTIME_IDS))),
  credentialMode: isOptional(isOneOf("oauth", "api-key")),
  apiProtocol: isOptional(isOneOf("responses", "chat-completions")),
  agentExperimentalEnabled: isOptional(isFlag),
} satisfies EveryField<StoredChannel>;

const modelFields = {
  id: isId,
  name: isText,
  enabled: isFlag,
  context1m: isOptional(isFlag),
  source: isOptional(isOneOf("manual", "fetched", "builtin-catalog")),
  multiplier: isAnything,
} satisfies EveryField<ChannelModel>;

/** Throws when this is no file of channels that this version can keep whole. */
export function checkChannelsConfig(value: unknown): ChannelsConfig {
  if (!hasFields(value, configFields)) throw new Error("渠道配置结构无效");
  const config = value as ChannelsConfig;
  if (!areDistinctRecords(config.channels, channelFields)) throw new Error("渠道配置包含无效渠道");
  // Model ids must differ within one channel, while two channels may offer the same model.
  for (const { models } of config.channels) {
    if (!areDistinctRecords(models, modelFields)) throw new Error("渠道配置包含无效模型");
  }
  // The very same object goes back, neither copied nor stripped of fields the tables do not know.
  return config;
}

function areDistinctRecords(values: readonly { id: string }[], fields: Record<string, Check>): boolean {
  // The records are checked before their ids are collected, since taking an id out of null would
  // throw a bare TypeError.
  return (
    values.every((value) => hasFields(value, fields)) && new Set(values.map(({ id }) => id)).size === values.length
  );
}

function hasFields(value: unknown, fields: Record<string, Check>): boolean {
  if (typeof value !== "object" || value === null) return false;
  // Walks the table, not the value: a missing field is checked as undefined, and an extra one goes
  // unnoticed.
  return Object.entries(fields).every(([name, check]) => check((value as Record<string, unknown>)[name]));
}
