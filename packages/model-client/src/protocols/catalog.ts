import type { ChannelModelsResult } from "@riziro/shared/messages";

type CatalogModel = ChannelModelsResult["models"][number];
type JsonRecord = Readonly<Record<string, unknown>>;

/** How services list their models. It is read strictly: half a list would look like a whole one. */
export interface ModelCatalog {
  /** Where the list stands in the answer. */
  list: "data" | "models";
  /** Undefined for an entry that is no model to speak with. */
  readModel(entry: JsonRecord): CatalogModel | undefined;
  /** What names the page after this one; undefined on the last. */
  readNext?(answer: JsonRecord, models: readonly CatalogModel[]): string | undefined;
  /** How the next page is asked for. */
  pageParameter?: string;
}

export function requiredText(record: JsonRecord, name: string): string {
  const value = record[name];
  if (typeof value !== "string" || value === "") throw new Error(`模型目录缺少字段 ${name}`);
  return value;
}

/** For a name beside the id. Some services leave it empty. */
export function optionalText(record: JsonRecord, name: string): string | undefined {
  const { [name]: value = null } = record;
  if (value !== null && typeof value !== "string") throw new Error(`模型目录的字段 ${name} 不是文字`);
  return value?.trim() || undefined;
}

/** Whatever protocol Ollama is asked in, it lists its models in its own way. */
export const ollamaCatalog: ModelCatalog = {
  list: "models",
  readModel(entry) {
    const id = requiredText(entry, "name");
    return { id, name: id };
  },
};
