/**
 * What a model takes of a conversation that others have shared in. This belongs to the model and not to an address: people
 * reach every maker's models through gateways.
 */
import { matchesModel, modelName, type ModelRule } from "../models";

export interface ModelHabits {
  /** Of a tool call. */
  readonly callIds: RegExp;
  /** A call that stands there without thoughts has to come with empty ones while the model thinks. */
  readonly wantsThoughts: boolean;
  /**
   * The model takes back only thoughts that it has signed itself. All others want theirs as they were, signed or not.
   */
  readonly signsThoughts: boolean;
}

/** Taken by everybody who has no row: OpenAI's protocol knows no longer ids, and Anthropic's no other letters. */
const CAREFUL: ModelHabits = { callIds: /^[\w-]{1,40}$/, wantsThoughts: false, signsThoughts: false };

const HABITS: readonly (readonly [ModelRule, Partial<ModelHabits>])[] = [
  [{ prefix: "claude-" }, { signsThoughts: true }],
  [{ prefix: "deepseek-" }, { wantsThoughts: true }],
  // These models find the name of a called tool only in their own ids, such as "functions.Read:0".
  [{ matches: (name) => /^(?:kimi-|k\d)/.test(name) }, { wantsThoughts: true, callIds: /^[^\s|]{1,64}$/ }],
  [{ prefix: "mimo-" }, { wantsThoughts: true }],
  [
    { matches: (name) => /^(?:open-)?(?:mi[sx]tral|magistral|ministral|codestral|devstral)/.test(name) },
    { callIds: /^[a-z\d]{9}$/i },
  ],
];

export function habitsOfModel(modelId: string): ModelHabits {
  const name = modelName(modelId);
  return { ...CAREFUL, ...HABITS.find(([models]) => matchesModel(models, name))?.[1] };
}
