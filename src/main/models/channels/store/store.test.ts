import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ChannelChanges, ChannelCreateInput, ChannelModel } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test } from "vitest";
import { startTestDesktop, type TestDesktop } from "../test-desktop";
import type { StoredChannel } from "./stored-channel";

let desktop: TestDesktop;
let path: string;
beforeEach(async () => {
  desktop = await startTestDesktop();
  path = join(desktop.root, "channels.json");
});
afterEach(() => desktop.end());

const list = () => desktop.page.call("channel:list");
const pushes = () => desktop.otherPage.received("agent:stream:event").length;
const onDisk = () => JSON.parse(readFileSync(path, "utf8")) as { channels: StoredChannel[] };
const model = (id: string, rest: Partial<ChannelModel> = {}): ChannelModel => ({
  id,
  name: id,
  enabled: true,
  ...rest,
});
const login = JSON.stringify({ access: "a", refresh: "r", expires: 1 });

const create = (input: Partial<ChannelCreateInput> = {}) =>
  desktop.page.call("channel:create", {
    name: "渠道",
    provider: "openai",
    baseUrl: "https://api.openai.com/v1",
    apiKey: "sk-one",
    models: [model("m1")],
    enabled: true,
    ...input,
  });
const update = (id: string, changes: ChannelChanges) => desktop.page.call("channel:update", id, changes);

/** A file as another version, or another program, left it. */
function lay(
  channels: Partial<StoredChannel>[],
  rest: object = { appliedPresetModelUpdates: ["glm-5.3-candidates-v1"] },
) {
  const usual = { name: "", provider: "openai", baseUrl: "", apiKey: "", enabled: true, createdAt: 1, updatedAt: 1 };
  const records = channels.map((channel, index) => ({ id: `c${index}`, models: [], ...usual, ...channel }));
  writeFileSync(path, JSON.stringify({ version: 1, channels: records, ...rest }));
}

test("channels are created, changed and deleted, and every window hears of it", async () => {
  expect(await list()).toEqual([]);
  expect(existsSync(path)).toBe(false);
  const created = await create();
  expect(created).toMatchObject({ name: "渠道", apiKey: "", hasApiKey: true, agentRuntimes: ["pi"] });
  const stored = onDisk().channels[0]!.apiKey;

  const changed = await update(created.id, { name: "新名", apiKey: " ", models: [model("m2")] });
  expect(changed).toMatchObject({ name: "新名", hasApiKey: true, models: [{ id: "m2" }] });
  expect(onDisk().channels[0]!.apiKey).toBe(stored);
  expect(await list()).toEqual([changed]);
  expect((await update(created.id, { apiKey: null })).hasApiKey).toBe(false);

  await desktop.page.call("channel:delete", created.id);
  expect(await list()).toEqual([]);
  expect(pushes()).toBe(4);
  await expect(update(created.id, { name: "x" })).rejects.toThrow(`渠道不存在: ${created.id}`);
  expect(pushes()).toBe(4);
});

test.each([
  ["{torn", "渠道配置损坏或格式不受支持，已中止操作以保留原文件"],
  ['{"version":2,"channels":[]}', "渠道配置损坏或格式不受支持，已中止操作以保留原文件"],
  ['{"version":1,"channels":[{"id":"a"}]}', "渠道配置损坏或格式不受支持，已中止操作以保留原文件"],
])("a file with %s keeps its place and every byte, until it is moved away", async (text, refusal) => {
  const { id } = await create();
  await update(id, { name: "二" });
  writeFileSync(path, text);
  for (const operation of [list(), create(), update(id, { name: "三" })]) {
    await expect(operation).rejects.toThrow(refusal);
    await expect(operation).rejects.toThrow(`移走 ${path} 后重试`);
  }
  expect(readFileSync(path, "utf8")).toBe(text);
  expect(readdirSync(desktop.root).sort()).toEqual(["channels.json", "channels.json.bak"]);
  rmSync(path);
  expect(await list()).toMatchObject([{ id }]);
});

test("a file of an earlier version is brought up to date once, without its open keys", async () => {
  lay(
    [
      { provider: "zhipu", apiKey: "sk-typed-long-ago", agentBaseUrl: " ", models: [model("glm-5")] },
      { provider: "xai", apiKey: login },
      { provider: "xai", apiKey: "xai-key", baseUrl: "https://api.x.ai/v1" },
      { provider: "deepseek", baseUrl: "https://api.deepseek.com/anthropic/", credentialMode: "oauth" },
      { provider: "deepseek", baseUrl: "https://api.deepseek.com/v1" },
      { provider: "deepseek", baseUrl: "https://gateway.example/v1", agentBaseUrl: "https://gateway.example/v1/" },
    ],
    {},
  );
  const [zhipu, subscription, withKey, ...deepseek] = await list();
  expect(zhipu!.models).toEqual([model("glm-5"), { id: "glm-5.3", name: "GLM-5.3", enabled: false }]);
  expect(zhipu).not.toHaveProperty("agentBaseUrl");
  expect(subscription).toMatchObject({ credentialMode: "oauth", baseUrl: "https://api.x.ai/v1" });
  expect(withKey).toMatchObject({ credentialMode: "api-key" });
  expect(deepseek.map(({ baseUrl, agentBaseUrl, credentialMode }) => [baseUrl, agentBaseUrl, credentialMode])).toEqual([
    ["https://api.deepseek.com", undefined, undefined],
    ["https://api.deepseek.com", undefined, undefined],
    ["https://gateway.example/v1", undefined, undefined],
  ]);
  expect(desktop.everythingSaid()).not.toContain("sk-typed-long-ago");

  const before = readFileSync(path, "utf8");
  await update(zhipu!.id, { models: [model("glm-5")] });
  expect((await list())[0]!.models).toEqual([model("glm-5")]);
  writeFileSync(path, before);
  await list();
  expect(readFileSync(path, "utf8")).toBe(before);
});

test("an agent's address is kept as long as it belongs to the channel's own", async () => {
  const gateway = { provider: "anthropic", baseUrl: "https://gateway.example" };
  const { id, agentBaseUrl } = await create({ ...gateway, agentBaseUrl: "https://agents.example " });
  expect(agentBaseUrl).toBe("https://agents.example");
  expect(await update(id, { agentBaseUrl: "https://gateway.example/" })).not.toHaveProperty("agentBaseUrl");
  await update(id, { agentBaseUrl: "https://agents.example" });
  expect(await update(id, { baseUrl: "https://other.example" })).not.toHaveProperty("agentBaseUrl");
});

test("a key is for its own provider, and an address is one that can be called", async () => {
  const { id } = await create();
  await expect(update(id, { provider: "deepseek" })).rejects.toThrow("更换供应商后请填写新的 API Key");
  await expect(update(id, { baseUrl: "https://me:word@api.example" })).rejects.toThrow("不能包含用户名或密码");
  await expect(create({ baseUrl: "file:///etc/passwd" })).rejects.toThrow("http://");
  await expect(create({ provider: "unheard-of" })).rejects.toThrow("渠道配置包含无效渠道");
  await expect(create({ models: [model("a"), model("a")] })).rejects.toThrow("渠道配置包含无效模型");
  expect(await update(id, { provider: "ollama" })).toMatchObject({ provider: "ollama", hasApiKey: false });
});

test("the login of an xAI subscription and a key do not stand in for each other", async () => {
  const xai = { provider: "xai", baseUrl: "https://api.x.ai/v1" };
  const refusal = "xAI OAuth 渠道必须先完成订阅登录";
  await expect(create({ ...xai, credentialMode: "oauth" })).rejects.toThrow(refusal);
  const { id, apiProtocol } = await create({
    ...xai,
    credentialMode: "oauth",
    apiKey: login,
    apiProtocol: "responses",
  });
  expect(apiProtocol).toBeUndefined();
  await expect(update(id, { credentialMode: "api-key" })).rejects.toThrow("从 xAI 订阅切换到 API Key 前");
  const untyped = { requestId: "r1", ...xai, apiKey: "", channelId: id };
  expect(await desktop.page.call("channel:test-direct", untyped)).toMatchObject({
    message: expect.stringMatching(/^xAI 订阅 OAuth/),
  });
  await update(id, { credentialMode: "api-key", apiKey: "xai-key", apiProtocol: "chat-completions" });
  await expect(update(id, { credentialMode: "oauth" })).rejects.toThrow(refusal);
});

test("of a channel from the account only the switches can be changed", async () => {
  lay([{ serverManaged: true, agentRuntimes: ["pi"], models: [{ ...model("m1"), tier: "vip" } as ChannelModel] }]);
  const change = (changes: ChannelChanges) => update("c0", changes);
  await expect(change({ name: "我的" })).rejects.toThrow("官方渠道由平台统一管理，不可修改");
  await expect(change({ apiKey: "sk" })).rejects.toThrow("官方渠道由平台统一管理，不可修改");
  for (const models of [[], [model("m1", { name: "别名" })], [model("m1"), model("m2")]]) {
    await expect(change({ models })).rejects.toThrow("官方渠道不可修改模型目录");
  }
  await expect(desktop.page.call("channel:delete", "c0")).rejects.toThrow("官方同步渠道不可删除");
  expect(pushes()).toBe(0);
  const switched = model("m1", { enabled: false, context1m: true });
  expect(await change({ enabled: false, models: [switched] })).toMatchObject({ enabled: false, models: [switched] });
  expect(onDisk().channels[0]!.models).toEqual([{ ...switched, tier: "vip" }]);
});

test("a running turn never gets the token of another service that its channel has come to belong to", async () => {
  const login = (access: string) => JSON.stringify({ access, refresh: "r", expires: Date.now() + 3_600_000 });
  const { store } = desktop.channels;
  const fields = { name: "订阅", baseUrl: "", models: [], enabled: true };
  const { id } = store.create({ ...fields, provider: "openai-codex", apiKey: login("first") });
  const { currentKey } = await desktop.channels.subscriptionCredentials(id, "openai-codex");
  store.update(id, { provider: "xai", credentialMode: "oauth", apiKey: login("second") });
  await expect(currentKey()).rejects.toThrow("请重新登录");
});
