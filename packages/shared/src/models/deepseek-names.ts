import { modelName } from "./model-name";

/** Other spellings of models that the catalog of models lists under one name. */
const DEEPSEEK_V4_MODEL_ALIASES: Readonly<Record<string, string>> = {
  "deepseek-v4-flash": "deepseek-flash",
  "deepseek-v4.1-flash": "deepseek-flash",
  "deepseek-pro": "deepseek-v4-pro",
};

/** The name under which the catalog of models lists the model, where it is another one. */
export function resolveModelAlias(modelId: string): string | null {
  const name = modelName(modelId);
  return Object.hasOwn(DEEPSEEK_V4_MODEL_ALIASES, name) ? DEEPSEEK_V4_MODEL_ALIASES[name]! : null;
}

const catalogName = (modelId: string) => resolveModelAlias(modelId) ?? modelName(modelId);

/** A cheaper model of the same maker that does well as a sub-agent, as a channel calls it that has it. */
export function subagentModelFor(
  modelId: string,
  models: readonly { id: string; enabled: boolean }[],
): string | undefined {
  if (!catalogName(modelId).startsWith("deepseek-v4-pro")) return undefined;
  return models.find(({ id, enabled }) => enabled && catalogName(id) === "deepseek-flash")?.id;
}
