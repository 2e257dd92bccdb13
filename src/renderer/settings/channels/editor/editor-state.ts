import type { Channel, ChannelLoginPrompt, ChannelModelsResult } from "@riziro/shared/messages";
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
  signIn: { isRunning: boolean; prompt: ChannelLoginPrompt | null; error: string | null };
}

interface ProviderAnswer {
  isRunning: boolean;
  result: Omit<ChannelModelsResult, "models"> | null;
}

export const noAnswer: ProviderAnswer = { isRunning: false, result: null };
export const noSignIn: EditorState["signIn"] = { isRunning: false, prompt: null, error: null };

export function initialState(values: ChannelFormValues, saved: EditorState["saved"] = null): EditorState {
  const save = { isRunning: false, error: null, count: 0 };
  return { values, typing: null, saved, save, test: noAnswer, modelList: noAnswer, signIn: noSignIn };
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

/** A subscription's models are known without asking. */
export const canListModels = (state: EditorState): boolean => isSubscription(state.values) || canAskProvider(state);

/** Whether the models can be read on the way: nobody has chosen any yet, and the provider can be asked. */
export function wantsModelList(state: EditorState): boolean {
  return state.values.models.length === 0 && canListModels(state);
}

export function hasChanges({ values, saved }: EditorState): boolean {
  // A subscription's models come by themselves.
  const untouched = { ...valuesFor(values.provider), ...(isSubscription(values) && { models: values.models }) };
  return changesBetween(saved?.values ?? untouched, values) !== null;
}

/** Whether leaving now would lose something. Changes of a saved channel are saved by themselves as soon as they can be. */
export function isAtRisk(state: EditorState): boolean {
  if (state.signIn.isRunning) return true;
  if (!hasChanges(state)) return false;
  const { saved, typing, save, values } = state;
  return saved === null || typing !== null || save.error !== null || describeObstacle(state, values) !== null;
}
