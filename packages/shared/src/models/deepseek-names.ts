import { modelName } from "./model-name";

/** DeepSeek's names without a version: they always mean the newest model of their kind. */
export const DEEPSEEK_SHORT_MODEL_NAMES = ["deepseek-flash", "deepseek-pro"] as const;

/** Other spellings of models that the catalog of models lists under one name. */
export const DEEPSEEK_V4_MODEL_ALIASES: Readonly<Record<string, string>> = {
  "deepseek-v4-flash": "deepseek-flash",
  "deepseek-v4.1-flash": "deepseek-flash",
  "deepseek-pro": "deepseek-v4-pro",
};

/** The name under which the catalog of models lists the model, where it is another one. */
export function resolveModelAlias(modelId: string): string | null {
  const name = modelName(modelId);
  return Object.hasOwn(DEEPSEEK_V4_MODEL_ALIASES, name) ? DEEPSEEK_V4_MODEL_ALIASES[name]! : null;
}

export interface ModelProfile {
  /** A cheaper model of the same maker that does well as a sub-agent. */
  readonly subagentModel?: string;
}

const catalogName = (modelId: string) => resolveModelAlias(modelId) ?? modelName(modelId);

export function getModelProfile(modelId: string): ModelProfile {
  return catalogName(modelId).startsWith("deepseek-v4-pro") ? { subagentModel: "deepseek-flash" } : {};
}

/** That model as a channel calls it, when it has it. */
export function subagentModelFor(
  modelId: string,
  models: readonly { id: string; enabled: boolean }[],
): string | undefined {
  const { subagentModel } = getModelProfile(modelId);
  return models.find(({ id, enabled }) => enabled && catalogName(id) === subagentModel)?.id;
}
