/** The lists of models that providers keep, read strictly: half a list would look like a whole one. */
import { isRecord } from "@riziro/shared";
import type { ChannelModelsResult } from "@riziro/shared/messages";
import { resolveModelListUrl } from "@riziro/shared/providers";
import type { ProviderLine } from "./provider-line";
import { readJson, type JsonRecord } from "./read-json";
import { describeRefusal, isRefusal } from "./refusals";
import type { ProbeTarget } from "./target";

type CatalogModel = ChannelModelsResult["models"][number];

interface Catalog {
  /** Where the list stands in the answer. */
  list: "data" | "models";
  /** Undefined for an entry that is no model to speak with. */
  readModel(entry: JsonRecord): CatalogModel | undefined;
  /** What names the page after this one; undefined on the last. */
  readNext?(answer: JsonRecord, models: readonly CatalogModel[]): string | undefined;
  /** How the next page is asked for. */
  pageParameter?: string;
}

const MAXIMUM_PAGES = 100;
const NO_SUCH_REQUEST = [404, 405, 501];

const anthropic: Catalog = {
  list: "data",
  pageParameter: "after_id",
  readModel(entry) {
    if ("type" in entry && entry["type"] !== "model") throw new Error("模型目录条目 type 无效");
    const id = requiredText(entry, "id");
    return { id, name: entry["display_name"] === undefined ? id : requiredText(entry, "display_name") };
  },
  readNext(answer, models) {
    const { has_more: hasMore } = answer;
    if (hasMore !== undefined && typeof hasMore !== "boolean") throw new Error("模型目录分页结构无效");
    if (!hasMore) return undefined;
    const last = requiredText(answer, "last_id");
    if (!models.some(({ id }) => id === last)) throw new Error("模型目录分页未前进");
    return last;
  },
};

/** Models whose names say that they do something else than answer. */
const OTHER_PURPOSE = /(^|[-_/])(embed|embeddings?|ocr|tts|transcribe|transcription|moderation|realtime)(?=$|[-_/])/i;

const openAi: Catalog = {
  list: "data",
  readModel(entry) {
    if ("object" in entry && entry["object"] !== "model") throw new Error("模型目录条目 object 无效");
    const id = requiredText(entry, "id");
    if (entry["name"] !== undefined) requiredText(entry, "name");
    return OTHER_PURPOSE.test(id) ? undefined : { id, name: id };
  },
  readNext({ has_more: hasMore = false, nextPageToken, next }) {
    if (hasMore !== false || nextPageToken || next) throw new Error("此 OpenAI 模型目录分页协议不受支持");
    return undefined;
  },
};

const google: Catalog = {
  list: "models",
  pageParameter: "pageToken",
  readModel(entry) {
    const id = requiredText(entry, "name").replace(/^models\//, "");
    if (!id.trim()) throw new Error("Google 模型 name 无效");
    const { displayName, supportedGenerationMethods: methods } = entry;
    const model = { id, name: displayName == null ? id : requiredText(entry, "displayName") };
    if (methods == null) return model;
    if (!Array.isArray(methods) || methods.some((method) => typeof method !== "string")) {
      throw new Error("Google 模型生成能力结构无效");
    }
    return methods.includes("generateContent") ? model : undefined;
  },
  readNext: (answer) => (answer["nextPageToken"] ? requiredText(answer, "nextPageToken") : undefined),
};

const ollama: Catalog = {
  list: "models",
  readModel(entry) {
    const id = requiredText(entry, "name");
    return { id, name: id };
  },
};

function catalogOf({ provider, protocol }: ProbeTarget): Catalog {
  if (provider === "ollama") return ollama;
  if (protocol === "anthropic-messages") return anthropic;
  return protocol === "google-generative-ai" ? google : openAi;
}

export async function listModels(line: ProviderLine): Promise<ChannelModelsResult> {
  const { target } = line;
  const catalog = catalogOf(target);
  const firstPage = resolveModelListUrl(target.provider, target.baseUrl);
  const models: CatalogModel[] = [];
  const seen = new Set<string>();

  for (let url = firstPage, page = 0; page < MAXIMUM_PAGES; page++) {
    const answer = await line.ask(url);
    if (isRefusal(answer)) {
      const hasNoList = catalog !== ollama && NO_SUCH_REQUEST.includes(answer.status);
      const message = describeRefusal(target, answer, "catalog");
      return { success: false, message, models: [], ...(hasNoList && { hasNoList }) };
    }
    const json = readJson(answer);
    const entries = readEntries(json, catalog);
    const found = entries.flatMap((entry) => catalog.readModel(entry) ?? []);
    models.push(...found);

    const next = catalog.readNext?.(json, found);
    if (next === undefined || !catalog.pageParameter) {
      const hasNoList = models.length === 0 && catalog !== ollama;
      return { success: true, message: `获取到 ${models.length} 个模型`, models, ...(hasNoList && { hasNoList }) };
    }
    if (seen.has(next)) throw new Error("模型目录分页未前进");
    seen.add(next);
    const nextPage = new URL(firstPage);
    nextPage.searchParams.set(catalog.pageParameter, next);
    url = nextPage.href;
  }
  throw new Error("模型目录分页超出上限");
}

function readEntries(answer: JsonRecord, { list }: Catalog): JsonRecord[] {
  const entries = answer[list];
  if ((answer["object"] ?? "list") !== "list" || !Array.isArray(entries)) throw new Error("模型目录响应结构无效");
  if (!entries.every(isRecord)) throw new Error("模型目录包含无效条目");
  return entries;
}

function requiredText(record: JsonRecord, name: string): string {
  const value = record[name];
  if (typeof value !== "string" || value === "") throw new Error(`模型目录缺少字段 ${name}`);
  return value;
}
