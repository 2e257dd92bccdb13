/*
 * Asks a provider for its models page by page and gathers them into one result. Each page is
 * parsed, checked by `readEntries` and read by the protocol's catalog, which also names the next
 * page. A refusal becomes a failed result, while a malformed list or paging that does not end is
 * thrown.
 */
import { ollamaCatalog, protocolAdapters, type ModelCatalog } from "@riziro/model-client";
import { isRecord } from "@riziro/shared";
import type { ChannelModelsResult } from "@riziro/shared/messages";
import { resolveModelListUrl } from "@riziro/shared/protocols";
import type { ProviderLine } from "./provider-line";
import { readJson, type JsonRecord } from "./read-json";
import { describeRefusal, isRefusal } from "./refusals";

const MAXIMUM_PAGES = 100;
const NO_SUCH_REQUEST = [404, 405, 501];

export async function listModels(line: ProviderLine): Promise<ChannelModelsResult> {
  const { target } = line;
  const catalog = target.provider === "ollama" ? ollamaCatalog : protocolAdapters[target.protocol].catalog;
  const firstPage = resolveModelListUrl(target.provider, target.baseUrl);
  const models: ChannelModelsResult["models"] = [];
  const seen = new Set<string>();

  for (let url = firstPage, page = 0; page < MAXIMUM_PAGES; page++) {
    const answer = await line.ask(url);
    if (isRefusal(answer)) {
      // A 404 from Ollama is not taken for a missing list; from others, 404, 405 or 501 is.
      const hasNoList = catalog !== ollamaCatalog && NO_SUCH_REQUEST.includes(answer.status);
      const message = describeRefusal(target, answer, "catalog");
      return { success: false, message, models: [], ...(hasNoList && { hasNoList }) };
    }
    const json = readJson(answer);
    const entries = readEntries(json, catalog);
    const found = entries.flatMap((entry) => catalog.readModel(entry) ?? []);
    models.push(...found);

    const next = catalog.readNext?.(json, found);
    if (next === undefined || !catalog.pageParameter) {
      const hasNoList = models.length === 0 && catalog !== ollamaCatalog;
      return { success: true, message: `获取到 ${models.length} 个模型`, models, ...(hasNoList && { hasNoList }) };
    }
    // When pages 1 and 2 name the same next page, this ends the loop after two requests instead of
    // a hundred.
    if (seen.has(next)) throw new Error("模型目录分页未前进");
    seen.add(next);
    const nextPage = new URL(firstPage);
    nextPage.searchParams.set(catalog.pageParameter, next);
    url = nextPage.href;
  }
  throw new Error("模型目录分页超出上限");
}

function readEntries(answer: JsonRecord, { list }: ModelCatalog): JsonRecord[] {
  const entries = answer[list];
  // An answer without `object` passes; one that names another kind does not.
  if ((answer["object"] ?? "list") !== "list" || !Array.isArray(entries)) throw new Error("模型目录响应结构无效");
  if (!entries.every(isRecord)) throw new Error("模型目录包含无效条目");
  return entries;
}
