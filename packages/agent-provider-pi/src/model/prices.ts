import type { Api, Model, Usage } from "@earendil-works/pi-ai";
import type { SDKTokenUsage } from "@riziro/shared/agent-messages";
import { modelName, resolveModelAlias } from "@riziro/shared/models";
import { loadCatalog } from "../library/load";
import { catalogProvidersOf, oncePerModel } from "./catalog";

type Price = (usage: SDKTokenUsage) => number;

/** By the public prices in the library's catalog. Undefined where it has none for the model, on whichever runtime it is used. */
export const findPrice = oncePerModel(async (provider, modelId): Promise<Price | undefined> => {
  const { getBuiltinModels, getBuiltinProviders, calculateCost } = await loadCatalog();
  const names = [modelName(modelId), resolveModelAlias(modelId)];
  const soldBy = (providers: readonly string[]) =>
    getBuiltinProviders()
      .filter((name) => providers.includes(name))
      .flatMap((name) => getBuiltinModels(name) as Model<Api>[])
      // Who sells quotas says nothing of prices.
      .filter(({ id, cost }) => names.includes(modelName(id)) && cost.output > 0);
  const [own] = soldBy(catalogProvidersOf(provider));
  const sellers = soldBy(getBuiltinProviders()).sort((one, other) => one.cost.output - other.cost.output);
  const usual = own ?? median(sellers);
  if (!usual) return undefined;
  // The list has 0 where it does not know the price of cached tokens.
  const { input, cacheRead, cacheWrite } = usual.cost;
  const named = cacheRead || median(sellers.filter(({ cost }) => cost.cacheRead > 0))?.cost.cacheRead;
  const cost = { ...usual.cost, cacheRead: Math.min(named ?? input, input), cacheWrite: cacheWrite || input };
  return (usage) => calculateCost({ ...usual, cost }, libraryUsageOf(usage)).total;
});

/** Some providers sell the model at a discount, and some dearly. */
const median = <Item>(sorted: readonly Item[]): Item | undefined => sorted[Math.floor(sorted.length / 2)];

const libraryUsageOf = (usage: SDKTokenUsage): Usage => ({
  input: usage.input_tokens ?? 0,
  output: usage.output_tokens ?? 0,
  cacheRead: usage.cache_read_input_tokens ?? 0,
  cacheWrite: usage.cache_creation_input_tokens ?? 0,
  totalTokens: 0,
  cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
});
