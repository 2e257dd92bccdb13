import { matchesModel, modelName } from "../models";
import type { WireProtocol } from "../protocols";
import { MISTRAL_EFFORT_MODELS, MISTRAL_REASONING_MODELS, REASONING_MODEL_FAMILIES } from "./model-families";
import type { ReasoningProfile } from "./reasoning-profile";

/** The profile of a model, or null when the model has none or it does not tell how this protocol writes a level. */
export function resolveReasoningProfile(model: {
  readonly modelId: string;
  readonly transport: WireProtocol;
}): ReasoningProfile | null {
  const name = modelName(model.modelId);
  const profile = REASONING_MODEL_FAMILIES.find(([models]) => matchesModel(models, name))?.[1];
  return profile?.encodings[model.transport] ? profile : null;
}

/** Mistral's models that think when a request asks for it. */
export function isMistralEffortModel(modelId: string): boolean {
  return matchesModel(MISTRAL_EFFORT_MODELS, modelName(modelId));
}

/** Mistral's models that always think. */
export function isMistralReasoningModel(modelId: string): boolean {
  return matchesModel(MISTRAL_REASONING_MODELS, modelName(modelId));
}
