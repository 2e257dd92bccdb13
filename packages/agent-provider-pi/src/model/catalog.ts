import type { Api, Model } from "@earendil-works/pi-ai";
import { resolveModelAlias } from "@riziro/shared/models";
import { describeProvider } from "@riziro/shared/providers";
import { loadCatalog } from "../library/load";

export const catalogProvidersOf = (provider: string): readonly string[] =>
  describeProvider(provider)?.catalogNames ?? [];

export const withoutLongContextMarker = (modelId: string): string => modelId.replace(/\[1m\]$/i, "");

/** The catalog holds thousands of models and stays the same, and every turn asks for its own. */
export function oncePerModel<Answer>(find: (provider: string, modelId: string) => Promise<Answer>): typeof find {
  const answers = new Map<string, Promise<Answer>>();
  return (provider, modelId) => {
    const key = `${provider} ${modelId}`;
    const answer = answers.get(key) ?? find(provider, modelId);
    answers.set(key, answer);
    answer.catch(() => answers.delete(key));
    return answer;
  };
}

/** What the library knows of a model: from the channel's own provider if it can, else from whoever serves it too. */
export const findPiCatalogModel = oncePerModel(async (provider, modelId): Promise<Model<Api> | undefined> => {
  const { getBuiltinModels, getBuiltinProviders } = await loadCatalog();
  const all = getBuiltinProviders();
  const own = catalogProvidersOf(provider).flatMap((name) => all.filter((known) => known === name));
  const ids = [modelId, resolveModelAlias(modelId) ?? modelId];
  for (const providers of [own, all]) {
    for (const id of ids) {
      for (const name of providers) {
        const found = (getBuiltinModels(name) as Model<Api>[]).find((model) => model.id === id);
        if (found) return found;
      }
    }
  }
  return undefined;
});
