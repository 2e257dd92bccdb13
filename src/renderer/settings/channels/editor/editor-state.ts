import type { Channel, ChannelModelsResult } from "@riziro/shared/messages";
import {
  describeAddressFaults,
  describeMissingAccess,
  describeOutdatedKey,
  validateChannelForm,
} from "../form/form-rules";
import { changesBetween, isSubscription, valuesFor, type ChannelFormValues } from "../form/form-values";

export type TextFieldName = "name" | "apiKey" | "baseUrl" | "agentBaseUrl";

/** What the channel editor shows, for a new channel and for a saved one. */
export interface EditorState {
  values: ChannelFormValues;
  /** The field that the user is in. Its text may be half typed, so it counts only when they have left it. */
  typing: TextFieldName | null;
  /** Null until the channel has been created. */
  saved: { channel: Channel; values: ChannelFormValues } | null;
  save: { isRunning: boolean; error: string | null; count: number };
  test: ProviderAnswer;
  modelList: ProviderAnswer;
}

export interface ProviderAnswer {
  isRunning: boolean;
  result: Omit<ChannelModelsResult, "models"> | null;
}

export const noAnswer: ProviderAnswer = { isRunning: false, result: null };

export function initialState(values: ChannelFormValues, saved: EditorState["saved"] = null): EditorState {
  const save = { isRunning: false, error: null, count: 0 };
  return { values, typing: null, saved, save, test: noAnswer, modelList: noAnswer };
}

/** The values without the text that is being typed. */
export function settledValues({ values, typing, saved }: EditorState): ChannelFormValues {
  return typing && saved ? { ...values, [typing]: saved.values[typing] } : values;
}

/** Why the values cannot be saved as they are; null when they can. */
export function describeObstacle({ saved }: EditorState, values: ChannelFormValues): string | null {
  const { baseUrl, agentBaseUrl } = describeAddressFaults(values);
  return (
    (saved && describeOutdatedKey(saved.channel, values)) ??
    validateChannelForm(values, saved?.channel.hasApiKey) ??
    baseUrl ??
    agentBaseUrl ??
    null
  );
}

/** Whether the provider can be asked for a test or its models. */
export function canAskProvider({ saved, values }: EditorState): boolean {
  const { baseUrl, agentBaseUrl } = describeAddressFaults(values);
  const hasKeyForIt = saved !== null && saved.channel.hasApiKey && describeOutdatedKey(saved.channel, values) === null;
  return !isSubscription(values) && !baseUrl && !agentBaseUrl && describeMissingAccess(values, hasKeyForIt) === null;
}

/** Whether the models can be read on the way: nobody has chosen any yet, and the provider can be asked. */
export function wantsModelList(state: EditorState): boolean {
  return state.values.models.length === 0 && canAskProvider(state);
}

export function hasChanges({ values, saved }: EditorState): boolean {
  return changesBetween(saved?.values ?? valuesFor(values.provider), values) !== null;
}

/** Whether leaving now would lose something. Changes of a saved channel are saved by themselves as soon as they can be. */
export function isAtRisk(state: EditorState): boolean {
  if (!hasChanges(state)) return false;
  const { saved, typing, save, values } = state;
  return saved === null || typing !== null || save.error !== null || describeObstacle(state, values) !== null;
}
