/*
 * Drives the web search tools against a search service that runs on this computer, and checks both
 * the request bodies it received and the text handed to a model. Each call of start opens a
 * service and an HTTP client of its own, which are closed when the test ends. The last table needs
 * neither and calls the formatter directly.
 */
import { createHttpClient } from "@riziro/desktop/network";
import { expect, onTestFinished, test } from "vitest";
import { startSearchService } from "../../../../tools/search-service";
import { createWebSearch } from ".";
import { formatExtractResult } from "./results";

async function start(apiKey = "key") {
  const pages = [{ title: "节气", url: "https://example.com/a", content: "清明前后，种瓜点豆。" }];
  const service = await startSearchService({ key: "key", pages });
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro/test" });
  onTestFinished(async () => void (await Promise.all([http.close(), service.close()])));
  const lastBody = () => JSON.parse(service.requests.at(-1)!.body) as object;
  return { lastBody, ...createWebSearch({ http, account: () => ({ apiKey, baseUrl: service.url }) }) };
}

// The limits show in the body that was sent: 99 results become 10, the blanks around the query go,
// and the empty excludeDomains leaves no field at all.
test("a search takes its depth, a count within limits, and only lists that name a domain", async () => {
  const { tavilySearch, lastBody } = await start();
  const wish = { maxResults: 99, includeDomains: ["example.com"], excludeDomains: [] };
  await tavilySearch({ query: " 清明 ", searchDepth: "advanced", ...wish });
  expect(lastBody()).toMatchObject({
    query: "清明",
    search_depth: "advanced",
    max_results: 10,
    include_domains: ["example.com"],
  });
  expect(lastBody()).not.toHaveProperty("exclude_domains");
});

test("a page is read, and one that cannot be is named", async () => {
  const { tavilyExtract } = await start();
  expect(await tavilyExtract({ url: "https://example.com/a" })).toBe(
    "# https://example.com/a\n\n清明前后，种瓜点豆。\n",
  );
  expect(await tavilyExtract({ url: "https://example.com/b" })).toBe("## 抓取失败\n- https://example.com/b: Not found");
  await expect((await start("")).tavilyExtract({ url: "x" })).rejects.toThrow("网页抓取工具未配置 Tavily API Key");
});

// The maxChars of 5 is raised to the least, 1000, so 1001 characters lose one and gain the note. A
// null page keeps its place and number, and a single page gets no number.
test.each([
  [[], "未提取到网页内容。"],
  [[{ url: "a" }, null], "# 1. a\n\n未提取到正文内容。\n\n# 2. \n\n未提取到正文内容。\n"],
  [[{ url: "a", raw_content: "长".repeat(1001) }], `# a\n\n${"长".repeat(1000)}\n\n[内容过长，已截断至 1000 字符]\n`],
])("pages as a model reads them: %#", (results, text) => {
  expect(formatExtractResult({ results }, { maxChars: 5 })).toBe(text);
});
