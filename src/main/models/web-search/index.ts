/** Searching the web and reading its pages through a search service, for Chat and for agents. */
import { isRecord, parseJson } from "@riziro/shared";
import { askService, type HttpClient } from "@riziro/desktop/network";
import { formatExtractResult, formatSearchResults, numberWithin } from "./results";

type Depth = "basic" | "advanced";

interface Search {
  query: string;
  searchDepth?: Depth;
  maxResults?: number;
  includeDomains?: readonly string[];
  excludeDomains?: readonly string[];
  signal?: AbortSignal;
}

interface Extraction {
  url: string;
  /** What to look for on the page. */
  prompt?: string;
  extractDepth?: Depth;
  maxChars?: number;
  signal?: AbortSignal;
}

/** Search and extraction answer in Markdown, for a model to read. */
export interface WebSearch {
  readonly publicAddress: string;
  tavilySearch(search: Search): Promise<string>;
  tavilyExtract(extraction: Extraction): Promise<string>;
  test(): Promise<{ success: boolean; message: string }>;
}

interface WebSearchPorts {
  http: HttpClient;
  /** Either may be blank; without an address the public service is asked. */
  account(): { apiKey: string; baseUrl: string };
}

const PUBLIC_ADDRESS = "https://api.tavily.com";

/** The service has answered, with something else than results. */
class Refusal extends Error {}

/**
 * Search, extraction and the connection test share one `account` port. `ask` reads it at each
 * call, so a changed key or address applies to the next request without building this object
 * again.
 */
export function createWebSearch({ http, account }: WebSearchPorts): WebSearch {
  async function ask(path: string, toolName: string, body: object, signal?: AbortSignal): Promise<object> {
    const { apiKey, baseUrl } = account();
    if (!apiKey) throw new Error(`${toolName}未配置 Tavily API Key`);
    const request = {
      url: `${baseUrl || PUBLIC_ADDRESS}/${path}`,
      method: "POST" as const,
      headers: { "content-type": "application/json", authorization: `Bearer ${apiKey}` },
      body: JSON.stringify(body),
      signal,
    };
    // Failures leave here in two classes. An unsuccessful status throws a Refusal with the first
    // 300 characters of the answer, while a success without a list of results throws a plain
    // Error, as when the address belongs to some other service. test tells them apart by class.
    const { isSuccess, status, text } = await askService(http, request, [apiKey]);
    if (!isSuccess) throw new Refusal(`API 请求失败 (${status}): ${text.slice(0, 300)}`);
    const answer = parseJson(text);
    if (!isRecord(answer) || !Array.isArray(answer.results))
      throw new Error("这个地址的回答不是搜索结果，请检查服务地址");
    return answer;
  }

  async function tavilySearch(search: Search): Promise<string> {
    const { query, searchDepth = "basic", maxResults, includeDomains, excludeDomains, signal } = search;
    // Checked before `ask`, so a blank query sends nothing and is reported even when the key is
    // missing too.
    if (!query.trim()) throw new Error("query 不能为空");
    const body = {
      query: query.trim(),
      search_depth: searchDepth,
      max_results: numberWithin(maxResults, { usual: 5, least: 1, most: 10 }),
      include_answer: true,
      include_raw_content: false,
      ...(includeDomains?.length ? { include_domains: includeDomains } : {}),
      ...(excludeDomains?.length ? { exclude_domains: excludeDomains } : {}),
    };
    return formatSearchResults(await ask("search", "搜索工具", body, signal));
  }

  return {
    publicAddress: PUBLIC_ADDRESS,
    tavilySearch,
    // A blank prompt adds no `query` field, since spreading an empty string adds nothing. maxChars
    // is not sent to the service; it only goes to the formatting of the answer.
    async tavilyExtract({ url, prompt = "", extractDepth = "basic", maxChars, signal }) {
      const body = {
        urls: url,
        ...(prompt.trim() && { query: prompt.trim() }),
        extract_depth: extractDepth,
        include_images: false,
        include_favicon: true,
        format: "markdown",
      };
      return formatExtractResult(await ask("extract", "网页抓取工具", body, signal), { maxChars });
    },
    // Makes a real search for a single result, so it goes through the same path as ordinary use.
    // Errors come back as a message instead of a rejection, including one thrown while reading the
    // account.
    async test() {
      try {
        if (!account().apiKey) return { success: false, message: "请先填写 Tavily API Key" };
        await tavilySearch({ query: "test connection", maxResults: 1 });
        return { success: true, message: "连接成功，Tavily 搜索 API 可用" };
      } catch (error) {
        const { message } = error as Error;
        // A Refusal proves that the service was reached, so its message stands alone, as in "API
        // 请求失败 (401): ...". Other errors are introduced as a failed connection.
        return { success: false, message: error instanceof Refusal ? message : `连接失败: ${message}` };
      }
    },
  };
}
