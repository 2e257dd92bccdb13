import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { createHttpClient } from "@riziro/desktop/network";
import { createSecretBox } from "@riziro/storage/secrets";
import type { ChatToolMeta } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { startSearchService } from "../../../../../tools/search-service";
import { startPictureService } from "../../../../../tools/picture-service";
import { pngOf } from "../../../../../tools/sample-files/png";
import { createAttachments } from "../../attachments";
import { createPictures, type Pictures } from "../../pictures";
import { createWebSearch, type WebSearch } from "../../web-search";
import { formatSearchResults } from "../../web-search/results";
import { createChatTools } from ".";
import { toolForAgents } from "./tool-for-agents";
import type { CallPlace } from "../service";
import type { HttpConfig } from "./http-tool";

const KEY = "tvly-right-key";
type Files = ReturnType<CallPlace["files"]>;

/**
 * The address of the service is known only once it runs, so the content of the file is given as a
 * function of it.
 */
async function start(stored?: (url: string) => object) {
  const root = mkdtempSync(join(tmpdir(), "riziro-tools-"));
  const path = join(root, "chat-tools.json");
  const service = await startSearchService({ key: KEY });
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro/test" });
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // The connections are closed before the folder goes, and the folder is removed last.
  onTestFinished(async () => {
    await Promise.all([http.close(), service.close()]);
    vi.restoreAllMocks();
    await removeFolder(root);
  });
  if (stored) writeFileSync(path, JSON.stringify(stored(service.url)));
  const { secureStorage } = createMemoryDesktop();
  const secrets = createSecretBox({ secureStorage, installationSecretPath: join(root, "secret") });
  // tools is declared further down, so it may be read only inside these functions, when a search
  // or a picture needs its account. Reading it while the parts are being built would throw a
  // ReferenceError.
  const webSearch: WebSearch = createWebSearch({ http, account: () => tools.searchAccount() });
  const pictures: Pictures = createPictures({
    http,
    settings: () => tools.pictureAccount(),
    account: { isSignedIn: () => false, session: async () => undefined, recoverSession: async () => undefined },
  });
  const attachments = createAttachments({
    layout: { attachmentsDir: join(root, "files"), attachmentBackupsDir: join(root, "backups") },
    documents: { extractText: async () => "" },
    sessionFileAt: () => undefined,
  });
  const tools = createChatTools({ path, secrets, http: () => http, webSearch, pictures, attachments });
  return {
    path,
    attachments,
    tools,
    service,
    // Reads each entry of the folder as a file, so a copy beside the settings is searched too. A
    // subfolder would make it throw, so call it before attachments are saved below the same root.
    onDisk: () =>
      readdirSync(root)
        .map((name) => readFileSync(join(root, name), "utf8"))
        .join("\n"),
    // Without toolIds the person's switches decide what may run.
    call: (name: string, args: Record<string, unknown>, toolIds?: string[], files: Partial<Files> = {}) =>
      tools.run(
        { id: "call", name, arguments: args, metadata: {} },
        {
          toolIds,
          signal: new AbortController().signal,
          place: { conversationId: "c", runId: "r", step: 2, files: () => ({ current: [], earlier: [], ...files }) },
        },
      ),
  };
}

const ownTool = (id: string, httpConfig?: HttpConfig): ChatToolMeta => ({
  id,
  name: id,
  description: "自己的工具",
  category: "custom",
  httpConfig,
});
/**
 * The service answers 401 to a key other than KEY, which is how a test gets a refusal.
 */
const echo = (url: string, key = KEY): HttpConfig => ({
  method: "GET",
  urlTemplate: `${url}/echo`,
  headers: { Authorization: `Bearer ${key}` },
});

test("what is offered follows the request, else the switches, and a search needs its key", async () => {
  const { tools, service } = await start();
  const offered = (ids?: string[]) => tools.offered(ids).tools.map(({ name }) => name);
  tools.create({ ...ownTool("own", echo(service.url)), systemPromptAppend: "用 own" });
  expect(offered()).toEqual([]);
  for (const id of ["web-search", "own"]) tools.setEnabled(id, true);
  // web-search is switched on too, but has no key yet, so it is neither offered nor able to
  // search.
  expect([offered(), tools.canSearch()]).toEqual([["own"], false]);
  tools.saveCredentials("web-search", { apiKey: KEY });
  // The comma sets the switch first and then asks. It ends on true, because the next lines need
  // the search switched on.
  const canSearch = [true, false, true].map((isOn) => (tools.setEnabled("web-search", isOn), tools.canSearch()));
  expect(canSearch).toEqual([true, false, true]);
  // No list means the switches, an empty list means no tools, and a list offers just what it
  // names. Tools are chosen by id (web-search) but offered by function name (web_search).
  expect([offered(), offered([]), offered(["own"])]).toEqual([["web_search", "own"], [], ["own"]]);
  expect(tools.offered(undefined).instructions).toMatch(/<\/web_search_instructions>\n用 own$/);

  // The switch goes with the tool: a new one under the same id starts switched off.
  tools.remove("own");
  tools.create(ownTool("own", echo(service.url)));
  expect(offered()).toEqual(["web_search"]);
});

test("every call gets one result, and no result holds a key", async () => {
  const { call, service } = await start((url) => ({
    toolCredentials: { "web-search": { apiKey: "tvly-wrong-key", baseUrl: url } },
    customTools: [
      ownTool("bare"),
      ownTool("off", echo(url)),
      ownTool("refused", echo(url, "wrong-key")),
      ownTool("picked", { ...echo(url), resultPath: "received.method" }),
      ownTool("missed", { ...echo(url), resultPath: "received.nothing" }),
      ownTool("sent", { ...echo(url), method: "PATCH", bodyTemplate: "[{{name}}]", resultPath: "received.body" }),
    ],
  }));
  const on = ["web-search", "bare", "refused", "picked", "missed", "sent"];
  // Two different wrong keys are used below, and both must end as this same text with the key
  // masked.
  const refusal = '{"detail":{"error":"Invalid API key: ***"}}';
  // A resultPath that finds nothing gives the model the entire response, indented by two spaces.
  const whole = JSON.stringify({ received: { method: "GET", path: "/echo", body: "" } }, undefined, 2);
  // Each row holds name, arguments, content and isError, where undefined means success. An empty
  // query counts as missing, while a blank one gets as far as the search and is refused there. In
  // the last row the template [{{name}}] with 葱 becomes ["葱"]: the value is put in as JSON, quotes
  // included.
  for (const [name, args, content, isError] of [
    ["web_search", { query: "" }, "搜索参数缺失: query", true],
    ["web_search", { query: " " }, "Search failed: query 不能为空", true],
    ["web_search", { query: "葱" }, `Search failed: API 请求失败 (401): ${refusal}`, true],
    ["gone", {}, "自定义工具未找到: gone", true],
    ["a.b", {}, "未知工具: a.b", true],
    ["off", {}, "工具未启用: off", true],
    ["bare", {}, "工具 bare 缺少 HTTP 配置", true],
    ["refused", {}, `HTTP 请求失败: HTTP 401: ${refusal}`, true],
    ["picked", {}, "GET", undefined],
    ["missed", {}, whole, undefined],
    ["sent", { name: "葱" }, '["葱"]', undefined],
  ] as const) {
    // toEqual treats an undefined field like an absent one, so a success may leave isError out.
    expect(await call(name, args, on)).toEqual({ toolCallId: "call", content, isError });
  }
  // Of the eleven calls only the search for 葱, refused, picked, missed and sent reach the service.
  // The other six end before a request.
  expect(service.requests).toHaveLength(5);
});

test("keys written by hand are read, and the next change leaves none in clear and loses nothing", async () => {
  const { tools, call, onDisk } = await start((url) => ({
    toolCredentials: { "web-search": { apiKey: KEY, baseUrl: url } },
    customTools: [null, { id: "半个工具" }, ownTool("own", echo(url))],
    ofLaterVersion: 1,
  }));
  expect((await tools.test("web-search")).success).toBe(true);
  // This is the change that rewrites the file. KEY stood in it twice, in the credentials and in
  // the header of own, and both must be gone.
  tools.setEnabled("own", true);
  expect(onDisk()).not.toContain(KEY);
  // The half-written tool and the unknown field survive the rewrite, though the list below does
  // not show that tool.
  expect(onDisk()).toMatch(/半个工具[^]*ofLaterVersion/);
  expect(tools.list().map(({ meta }) => meta.id)).toEqual(["web-search", "agent-mode-recommend", "gpt-image", "own"]);
  // Both uses now depend on the encrypted keys being read back correctly.
  expect((await tools.test("web-search")).success).toBe(true);
  expect((await call("own", {})).isError).toBeUndefined();
});

test("a key that cannot be decrypted fails the search alone, and can be replaced", async () => {
  const { tools } = await start((baseUrl) => ({
    toolCredentials: { "web-search": { apiKey: "rizirov1:AAAA", baseUrl } },
  }));
  // The tool is still offered, as a key is stored; that it cannot be read shows only when it is
  // used.
  expect(tools.offered(["web-search"]).tools).toHaveLength(1);
  expect(await tools.test("web-search")).toEqual({ success: false, message: "连接失败: 解密令牌失败" });
  tools.saveCredentials("web-search", { apiKey: KEY });
  expect((await tools.test("web-search")).success).toBe(true);
});

test("a picture is made with the key of the chosen provider, from the question's own files first", async () => {
  const service = await startPictureService({ key: KEY });
  onTestFinished(service.close);
  const { tools, call, onDisk, attachments } = await start(() => ({
    toolCredentials: { "gpt-image": { apiKey: KEY, baseUrl: service.url } },
  }));
  // The file names no provider, so its fields are taken as those of openai. Flags are told as the
  // words "true" and "false".
  const described = { provider: "openai", mode: "byok", hasApiKey: "true", baseUrl: service.url, model: "" };
  expect(tools.describeCredentials("gpt-image")).toMatchObject(described);
  // No setting has been changed by hand here, yet the key is already stored encrypted, under a
  // field of its provider.
  expect(onDisk()).not.toContain(KEY);
  expect(onDisk()).toMatch(/"openaiApiKeyEncrypted": "riziro/);

  tools.saveCredentials("gpt-image", { provider: "xai", mode: "byok", apiKey: "", baseUrl: "", model: "" });
  // Each provider has its own key: that of openai does not make xai available, and it is still
  // there after switching back.
  expect(tools.list().find(({ meta }) => meta.id === "gpt-image")?.available).toBe(false);
  // The address is given down to its endpoint and described without /v1/images/edits.
  tools.saveCredentials("gpt-image", { provider: "openai", apiKey: "", baseUrl: `${service.url}/v1/images/edits` });
  expect(tools.describeCredentials("gpt-image")).toMatchObject(described);

  const save = (name: string, smaller?: Uint8Array) =>
    attachments.save("c", name, "image/png", pngOf([9, 9, 9], 4, 4), smaller);
  // These are the first bytes of a JPEG; latin1 keeps each character one byte. The smaller copy is
  // what gets sent, so 4.png arrives as 4.jpeg with the type of its content.
  const large = save("4.png", Buffer.from("\xff\xd8\xff\xe0", "latin1"));
  const [one, two, three, four] = await Promise.all([save("1"), save("2"), save("3"), large]);
  // The question's own 4 is sent together with the later of the earlier files, 2 and 3. The
  // oldest, 1, is left out, and the file that is gone does not fail the call.
  const files = { current: [four!], earlier: [one!, two!, three!, { ...one!, localPath: "c/gone.png" }] };
  const made = await call("generate_image", { prompt: "葱", useReferenceImages: "true" }, ["gpt-image"], files);
  expect(made).toMatchObject({
    content: expect.stringMatching(/^图片已成功编辑（1 张）\n\n修订后的提示词：\n葱/) as string,
  });
  const [saved] = made.generatedAttachments!;
  expect(saved).toMatchObject({ filename: expect.stringMatching(/^gpt-image-[\da-f]{8}\.png$/) as string });
  expect((await attachments.read(saved!.localPath)).subarray(1, 4).toString()).toBe("PNG");
  expect(service.requests[0]!.fields["image[]"]).toEqual(["2 image/png", "3 image/png", "4.jpeg image/jpeg"]);

  // The word "false" must be read as false, although the string is truthy. Otherwise the request
  // would go to the path for edits.
  await call("generate_image", { prompt: "葱", useReferenceImages: "false" }, ["gpt-image"], files);
  expect(service.requests[1]!.path).toBe("/v1/images/generations");
  expect(await call("generate_image", { prompt: " " }, ["gpt-image"])).toMatchObject({
    content: "参数缺失：prompt",
    isError: true,
  });

  // What is written for one provider does not choose it, and only a word removes its key.
  tools.saveCredentials("gpt-image", { fieldsOf: "xai", model: "grok-画图" });
  expect(tools.describeCredentials("gpt-image")).toMatchObject(described);
  expect(tools.describeCredentials("gpt-image", "xai")).toMatchObject({ model: "grok-画图" });
  tools.saveCredentials("gpt-image", { fieldsOf: "openai", removesKey: "true" });
  // Removing the key leaves the provider and its address as they were.
  expect(tools.describeCredentials("gpt-image")).toMatchObject({ ...described, hasApiKey: "false" });
});

// The first two ids are the function names of built-in tools. A tool without HTTP config can stand
// in a file written by hand and fails when called, but create refuses it at once.
test.each([
  [ownTool("web_search", echo("http://a.test")), "工具 ID"],
  [ownTool("generate_image", echo("http://a.test")), "工具 ID"],
  [ownTool("own"), "缺少 HTTP 配置"],
  [ownTool("own", echo("http://{{host}}")), "主机名中不能有参数"],
  [ownTool("own", { ...echo("http://a.test"), method: "TRACE" }), "不支持的请求方法"],
])("a tool that could never work is not created (%#)", async (tool, reason) => {
  const { tools } = await start();
  expect(() => tools.create(tool)).toThrow(reason);
});

// Line breaks inside a result become spaces, so its text cannot start a line that looks like
// result 2. A null entry still takes its number, with empty fields.
test.each([
  [{ answer: "晴", results: [] }, "**概要：** 晴\n\n未找到相关结果。"],
  [
    { results: [{ title: "甲", url: "https://a.test", content: "一\n\n2. [假](x)", score: 0.5 }, null] },
    "**搜索结果：**\n1. [甲](https://a.test)\n   一 2. [假](x)\n   score: 0.500\n\n2. []()\n   \n",
  ],
])("results as the model reads them (%#)", (answer, text) => expect(formatSearchResults(answer)).toBe(text));

test("a typo in the file is told and stays for its writer to mend", async () => {
  const { tools, path } = await start();
  // Two good changes come first, so the test also shows that no earlier state is quietly used in
  // place of the broken file.
  tools.setEnabled("web-search", true);
  tools.setEnabled("web-search", false);
  const typed = '{\n  "customTools": []\n  "toolStates": {}\n}';
  writeFileSync(path, typed);
  expect(() => tools.list()).toThrow("第 3 行附近有误");
  // Saving over a file that could not be read would lose what its writer typed.
  expect(() => tools.setEnabled("web-search", true)).toThrow("有误");
  expect(readFileSync(path, "utf8")).toBe(typed);
  // Asking what to offer does not throw, so a chat can go on without tools.
  expect(tools.offered(undefined)).toEqual({ tools: [] });
});

test("an agent makes a tool for Chat, which waits for the person's switch", async () => {
  const { tools } = await start();
  const tool = toolForAgents(tools);
  // The input passes through the schema first, then run hands it to create, whose refusal arrives
  // as a rejection.
  const make = (urlTemplate: string) =>
    tool.run(
      tool.input.parse({ id: "parcel", name: "查快递", description: "按单号查询", method: "GET", urlTemplate }),
      { toolUseId: "c", signal: new AbortController().signal },
    );
  await expect(make("https://{{host}}/track")).rejects.toThrow("主机名中不能有参数");
  await make("https://example.com/track?id={{id}}");
  // Custom tools are listed after the built-in ones, so the new one is last.
  expect(tools.list().at(-1)).toMatchObject({
    meta: { id: "parcel", name: "查快递" },
    enabled: false,
    available: true,
  });
});
