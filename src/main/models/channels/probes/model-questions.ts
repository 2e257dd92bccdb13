/*
 * Puts the two questions that a probe can ask over an open line: which models there are, and
 * whether one of them answers. Both take the wire format from the adapter of the target's protocol
 * and send through `line.ask`. A refusal by the service becomes a failed result here, whereas an
 * answer of the wrong form is thrown, and the caller words it.
 */
import {
  describePage,
  isPage,
  ollamaCatalog,
  protocolAdapters,
  WRONG_PROTOCOL,
  type ModelCatalog,
} from "@riziro/model-client";
import { isRecord } from "@riziro/shared";
import type { ChannelModelsResult, ChannelTestResult } from "@riziro/shared/messages";
import { resolveModelListUrl } from "@riziro/shared/protocols";
import { resolveMessagesEndpoint } from "@riziro/shared/providers";
import type { ProviderAnswer, ProviderLine } from "./provider-line";
import { describeRefusal } from "./refusals";

type JsonRecord = Readonly<Record<string, unknown>>;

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
    const { refusal, address } = answer;
    if (refusal) {
      const hasNoList = catalog !== ollamaCatalog && NO_SUCH_REQUEST.includes(refusal.status);
      const message = describeRefusal(target, refusal, address, "catalog");
      return { success: false, message, models: [], ...(hasNoList && { hasNoList }) };
    }
    const json = readJson(answer);
    const entries = readEntries(json, catalog);
    // An entry that the catalog cannot read as a model gives nothing and is dropped, without
    // failing the page.
    const found = entries.flatMap((entry) => catalog.readModel(entry) ?? []);
    models.push(...found);

    const next = catalog.readNext?.(json, found);
    // Without a page parameter there is no way to ask for more, so the first page is then the
    // whole list.
    if (next === undefined || !catalog.pageParameter) {
      // An empty list still counts as success, but is marked like a missing one. Ollama is
      // excepted.
      const hasNoList = models.length === 0 && catalog !== ollamaCatalog;
      return { success: true, message: `获取到 ${models.length} 个模型`, models, ...(hasNoList && { hasNoList }) };
    }
    if (seen.has(next)) throw new Error("模型目录分页未前进");
    seen.add(next);
    // Starts from the first address each time, so its own parameters stay and only the newest
    // cursor is added.
    const nextPage = new URL(firstPage);
    nextPage.searchParams.set(catalog.pageParameter, next);
    url = nextPage.href;
  }
  throw new Error("模型目录分页超出上限");
}

function readEntries(answer: JsonRecord, { list }: ModelCatalog): JsonRecord[] {
  const entries = answer[list];
  if ((answer["object"] ?? "list") !== "list" || !Array.isArray(entries)) throw new Error("模型目录响应结构无效");
  if (!entries.every(isRecord)) throw new Error("模型目录包含无效条目");
  return entries;
}

export async function testModel(line: ProviderLine, modelId: string): Promise<ChannelTestResult> {
  const { provider, protocol, mode, baseUrl } = line.target;
  const adapter = protocolAdapters[protocol];
  const address = mode === "agent" ? resolveMessagesEndpoint(baseUrl, mode) : baseUrl;
  // The key is left empty because the line adds the real one when it asks.
  const { url, body } = adapter.formTest({ provider, baseUrl: address, modelId, apiKey: "" });
  const answer = await line.ask(url, body);
  const { refusal, address: asked } = answer;
  if (refusal) return { success: false, message: describeRefusal(line.target, refusal, asked, "test") };
  if (!adapter.isAnswer(readJson(answer))) {
    throw new Error(WRONG_PROTOCOL);
  }
  return { success: true, message: `模型 ${modelId} 生成测试成功` };
}

/** The answer as a record; throws a sentence for the user when something else answers at the address. */
function readJson({ text }: ProviderAnswer): JsonRecord {
  // Comes before parsing, so that a web page is named by its title instead of being reported as
  // broken JSON.
  if (isPage(text)) throw new Error(`${describePage(text)}，请检查服务端点是否完整（多数以 /v1 结尾）`);
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new Error(text.trim() ? "返回的内容不是 JSON，请检查服务端点" : "返回的内容是空的，请检查服务端点");
  }
  // Valid JSON such as `[]` or `null` becomes an empty record, which `readEntries` then refuses
  // for want of a list.
  return isRecord(value) ? value : {};
}
