import {
  AGENT_SDK_1M_PROVIDER_FAMILIES,
  DEFAULT_CONTEXT_WINDOW,
  LONG_CONTEXT_MODELS,
  LONG_CONTEXT_WINDOW,
  MODEL_LIMITS,
  type ModelLimits,
} from "./limits-table";
import { matchesModel, modelName } from "./model-name";

/** Some names tell their window: "moonshot-v1-128k", "k3-256k", "doubao-1-5-pro-32k". */
function windowInName(name: string): number | null {
  const found = /-(\d{1,4})k(?:-|$)/.exec(name);
  return found && Number(found[1]) * 1024;
}

/** What the product itself knows of a model, or null: a provider's catalog and a finished run know better. */
export function builtinModelLimits(modelId: string): ModelLimits | null {
  const name = modelName(modelId);
  const row = MODEL_LIMITS.find(([models]) => matchesModel(models, name));
  const contextWindow = windowInName(name) ?? row?.[1];
  if (contextWindow === undefined) return null;
  return { contextWindow, outputLimit: Math.min(row?.[2] ?? 8_192, contextWindow) };
}

export function builtinContextWindow(modelId: string): number | null {
  return builtinModelLimits(modelId)?.contextWindow ?? null;
}

export function isLongContextModel(modelId: string): boolean {
  const name = modelName(modelId);
  return windowInName(name) === null && LONG_CONTEXT_MODELS.some((models) => matchesModel(models, name));
}

/** Whether a model has the long window at this provider: gateways often serve the same model with less. */
export function isOneMillionContextModel(modelId: string, provider: string): boolean {
  const families = Object.hasOwn(AGENT_SDK_1M_PROVIDER_FAMILIES, provider)
    ? AGENT_SDK_1M_PROVIDER_FAMILIES[provider]!
    : [];
  const name = modelName(modelId);
  return families.some((prefix) => name.startsWith(prefix)) && isLongContextModel(modelId);
}

/** The user's wish for the long window, on a channel's model: yes raises the window, no brings a long one down. */
export function applyLongContextChoice(contextWindow: number, context1m: boolean | undefined): number {
  if (context1m === undefined) return contextWindow;
  if (context1m) return Math.max(contextWindow, LONG_CONTEXT_WINDOW);
  return contextWindow >= LONG_CONTEXT_WINDOW ? DEFAULT_CONTEXT_WINDOW : contextWindow;
}
