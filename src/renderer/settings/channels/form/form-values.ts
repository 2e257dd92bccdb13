import type { Channel, ChannelChanges, ChannelCreateInput, ChannelModel } from "@riziro/shared/messages";
import type { ChannelApiProtocol } from "@riziro/shared/protocols";
import { describeProvider, runtimesOfProvider, subscriptionOf } from "@riziro/shared/providers";
import type { AgentRuntime } from "@riziro/shared/sessions";

/** A channel as the editor shows it. */
export interface ChannelFormValues {
  name: string;
  provider: string;
  /** The service endpoint. */
  baseUrl: string;
  /** An endpoint of its own for agents; blank for none. */
  agentBaseUrl: string;
  agentRuntimes: readonly AgentRuntime[];
  credentialMode: "api-key" | "oauth";
  /** Only xAI offers the choice. */
  apiProtocol: ChannelApiProtocol;
  /** Only for xAI, where agents are an experiment. */
  agentExperimentalEnabled: boolean;
  /** What the user typed, never a stored key. Blank means that the stored one stays. */
  apiKey: string;
  models: readonly ChannelModel[];
  enabled: boolean;
}

/** What is filled in as soon as a provider is chosen. */
export function valuesFor(provider: string): ChannelFormValues {
  const known = describeProvider(provider);
  return {
    name: known?.label ?? provider,
    provider,
    baseUrl: known?.baseUrl ?? "",
    agentBaseUrl: "",
    agentRuntimes: runtimesOfProvider(provider),
    credentialMode: "api-key",
    apiProtocol: "responses",
    agentExperimentalEnabled: false,
    apiKey: "",
    models: [],
    enabled: true,
  };
}

export function valuesOf(channel: Channel): ChannelFormValues {
  const { name, provider, baseUrl, models, enabled } = channel;
  return {
    ...valuesFor(provider),
    name,
    baseUrl,
    models,
    enabled,
    agentBaseUrl: channel.agentBaseUrl ?? "",
    agentRuntimes: channel.agentRuntimes ?? runtimesOfProvider(provider),
    credentialMode: channel.credentialMode ?? "api-key",
    apiProtocol: channel.apiProtocol ?? "responses",
    agentExperimentalEnabled: channel.agentExperimentalEnabled === true,
  };
}

/** A key, address and models belong to their provider; a name stays if the user gave it. */
export function withProvider(values: ChannelFormValues, provider: string): ChannelFormValues {
  const next = valuesFor(provider);
  const isOwnName = values.name.trim() !== "" && values.name !== valuesFor(values.provider).name;
  return { ...next, name: isOwnName ? values.name : next.name, enabled: values.enabled };
}

/** A sign-in gives the channel its credentials, so there is no key to type. */
export const isSubscription = (values: ChannelFormValues): boolean => subscriptionOf(values) !== undefined;

/** A subscription has one address, and serves only agents. Who turns back to what is saved finds it as it was. */
export function withCredentialMode(
  values: ChannelFormValues,
  credentialMode: ChannelFormValues["credentialMode"],
  saved?: ChannelFormValues,
): ChannelFormValues {
  const isBack = saved?.provider === values.provider && saved.credentialMode === credentialMode;
  const { baseUrl, agentExperimentalEnabled } = isBack
    ? saved
    : {
        ...valuesFor(values.provider),
        agentExperimentalEnabled: credentialMode === "oauth" || values.agentExperimentalEnabled,
      };
  return { ...values, credentialMode, apiKey: "", baseUrl, agentExperimentalEnabled };
}

/** An address, and the key that is sent there, are one choice. */
export const accessFields = ["provider", "baseUrl", "apiKey", "apiProtocol", "credentialMode"] as const;
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/**
 * What the form shows when the host has something newer than what it began from: what the person has changed stays
 * theirs, and of the models each one for itself.
 */
export function rebased(
  shown: ChannelFormValues,
  begunFrom: ChannelFormValues,
  newer: ChannelFormValues,
): ChannelFormValues {
  const own = Object.entries(shown).filter(([name, value]) => !isSame(value, begunFrom[name as keyof typeof shown]));
  const hasOwnAccess = own.some(([name]) => accessFields.some((field) => field === name));
  return {
    ...newer,
    ...Object.fromEntries(own),
    ...(hasOwnAccess && Object.fromEntries(accessFields.map((field) => [field, shown[field]]))),
    models: rebasedModels(shown.models, begunFrom.models, newer.models),
  };
}

function rebasedModels(
  shown: readonly ChannelModel[],
  begunFrom: readonly ChannelModel[],
  newer: readonly ChannelModel[],
) {
  const [shownById, knownById] = [shown, begunFrom].map((list) => new Map(list.map((model) => [model.id, model])));
  const kept = newer.flatMap((model) => {
    const [own, known] = [shownById!.get(model.id), knownById!.get(model.id)];
    if (!own) return known ? [] : [model];
    return [isSame(own, known) ? model : own];
  });
  const ids = new Set(newer.map(({ id }) => id));
  return [...kept, ...shown.filter(({ id }) => !ids.has(id) && !knownById!.has(id))];
}

/** The record of the host that the values stand for. */
function recordOf(values: ChannelFormValues) {
  const { credentialMode, apiProtocol, agentExperimentalEnabled, ...fields } = values;
  return {
    ...fields,
    name: values.name.trim(),
    baseUrl: values.baseUrl.trim(),
    agentBaseUrl: values.agentBaseUrl.trim(),
    apiKey: values.apiKey.trim(),
    agentRuntimes: [...values.agentRuntimes],
    models: [...values.models],
    ...(describeProvider(values.provider)?.login === "chosen" && {
      credentialMode,
      agentExperimentalEnabled,
      ...(credentialMode === "api-key" && { apiProtocol }),
    }),
  };
}

export function toCreateInput(values: ChannelFormValues): ChannelCreateInput {
  const { agentBaseUrl, ...record } = recordOf(values);
  return agentBaseUrl ? { ...record, agentBaseUrl } : record;
}

/** What a save has to tell the host; null when that is nothing. */
export function changesBetween(saved: ChannelFormValues, values: ChannelFormValues): ChannelChanges | null {
  const before: Record<string, unknown> = { ...recordOf(saved), apiKey: "" };
  const after = recordOf(values);
  // The host forgets the agents' endpoint of a channel that moves, unless it is told again.
  if (after.baseUrl !== before["baseUrl"] && after.agentBaseUrl) delete before["agentBaseUrl"];
  const changes = Object.entries(after).filter(
    ([field, value]) => JSON.stringify(value) !== JSON.stringify(before[field]),
  );
  return changes.length > 0 ? Object.fromEntries(changes) : null;
}
