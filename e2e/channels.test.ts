/*
 * Sets up model channels in the running app as a user would and checks that they work, last and
 * fail in plain words. Most tests talk to a local model provider that records its requests, so
 * they can compare what the window says with what was really sent. Some look into the app's files
 * as well, or start it a second time with the same home to see what was kept. Tests share no
 * provider and no app, just the key below.
 */
import { readdirSync, readFileSync, renameSync } from "node:fs";
import path from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { startModelProvider, type ModelProvider } from "../tools/model-provider";
import { ask, composerOf, lastAsked, send } from "./frame/chat";
import { focused, tabTo } from "./frame/keyboard";
import { processesOf } from "./frame/processes";
import { openSettings } from "./frame/settings-dialog";
import { homeWithOpenConversations } from "./frame/stored-conversations";
import { test } from "./frame/test";

/**
 * The provider is started with this key and the tests enter it, so requests are marked as right.
 * The first test also searches files and log for it, so it must be a text that occurs nowhere
 * else.
 */
const key = "sk-riziro-e2e-5f0c1d";

async function startProvider(elsewhere?: string): Promise<ModelProvider> {
  const provider = await startModelProvider({ key, elsewhere });
  onTestFinished(() => provider.close());
  return provider;
}

/**
 * The second word is the provider's verdict on the key, not the key: "/v1/models right".
 */
const asked = ({ requests }: ModelProvider) => requests.map((request) => `${request.path} ${request.key}`);

/** The files below a folder in which a text stands. Nobody may be at work there. */
function filesWith(folder: string, text: string): string[] {
  // Entries found deeper down carry just their own name, so the path is built from their parent.
  // Files are searched as bytes, so those that are not text count as well.
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.join(entry.parentPath, entry.name))
    .filter((file) => readFileSync(file).includes(text));
}

test("from nothing to a channel that works, with the mouse", async ({ startRiziro }) => {
  const provider = await startProvider();
  const first = await startRiziro();
  const page = await first.mainWindow();
  await page.getByRole("button", { name: "添加渠道" }).click();
  await page.getByRole("button", { name: "OpenAI", exact: true }).click();
  await page.getByLabel("服务端点").fill(`${provider.url}/v1`);
  await page.getByLabel("API Key", { exact: true }).click();
  // The key goes in at one stroke, without single key presses, much as when it is pasted.
  await page.keyboard.insertText(key);
  await page.getByRole("button", { name: "添加渠道" }).click();
  await page.getByText("Pi / Chat：模型 riziro-small 生成测试成功").waitFor();
  expect(await page.getByRole("switch", { name: /^启用 riziro-/ }).count()).toBe(2);
  // One look at the catalog and one trial generation, in this order and nothing else.
  expect(asked(provider)).toEqual(["/v1/models right", "/v1/chat/completions right"]);

  expect(JSON.stringify(await page.evaluate(() => window.desktopAPI.listChannels()))).not.toContain(key);
  expect(await page.content()).not.toContain(key);
  await first.stop();
  // The search below reads all files of the home, so the processes that may write there must have
  // ended.
  await expect.poll(() => processesOf(first.home)).toEqual([]);
  // This shows that the search works: the model's name is found on disk. Without it, finding no
  // key would prove little.
  expect(filesWith(first.home, "riziro-small")).not.toEqual([]);
  expect(filesWith(first.home, key)).toEqual([]);
  expect(first.log()).not.toContain(key);

  // Nobody enters the key in this second run. If the provider still calls it right, it was kept,
  // though no file holds it as plain text.
  const second = await startRiziro({ home: first.home });
  const returned = await second.mainWindow();
  await openSettings(returned, "模型渠道");
  await returned.getByText("OpenAI · 2 个模型已启用").click();
  await returned.getByRole("button", { name: "测试连接" }).click();
  await returned.getByText("生成测试成功").waitFor();
  expect(asked(provider).at(-1)).toBe("/v1/chat/completions right");

  await returned.getByRole("button", { name: "关闭设置" }).click();
  await ask(returned, "你好");
  expect(provider.requests.findLast(({ body }) => JSON.stringify(body).includes("你好"))?.model).toBe("riziro-small");
});

test("from nothing to a channel that works, with the keyboard alone", async ({ startRiziro }) => {
  const provider = await startProvider();
  const page = await (await startRiziro()).mainWindow();
  await tabTo(page, "添加渠道");
  await page.keyboard.press("Enter");
  // The focus moves after the key press, so each step waits for it. Letters typed too early would
  // go elsewhere.
  await expect.poll(() => focused(page)).toBe("搜索供应商");
  await page.keyboard.type("claude");
  await page.keyboard.press("Enter");
  await expect.poll(() => focused(page)).toBe("API Key");
  await page.keyboard.insertText("sk-wrong");
  await tabTo(page, "服务端点");
  await page.keyboard.press("Control+A");
  await page.keyboard.type(provider.url);
  await page.keyboard.press("Enter");
  await page.getByText("API Key 无效").first().waitFor();

  // The focus is looked at before each press, so nothing is pressed once the field is reached.
  while ((await focused(page)) !== "API Key") await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Control+A");
  await page.keyboard.insertText(key);
  await page.keyboard.press("Enter");
  await page.getByText("Claude：模型 riziro-small 生成测试成功").waitFor();

  await expect.poll(() => enabledModels(page)).toEqual(["riziro-small", "riziro-large"]);
  await tabTo(page, "启用 Riziro Large");
  await page.keyboard.press("Space");
  await expect.poll(() => enabledModels(page)).toEqual(["riziro-small"]);
});

test("address and key are enough for a relay service; where it lists no models, one is named by hand", async ({
  startRiziro,
}) => {
  const provider = await startProvider();
  const page = await (await startRiziro()).mainWindow();
  const add = page.getByRole("dialog").getByRole("button", { name: "添加渠道" });
  // Needs the view for adding to be open. The address goes into the search for providers, and the
  // endpoint field is not touched: choosing a kind must be enough to take the address over.
  async function addRelay(kind: string, path: string): Promise<void> {
    await page.getByRole("searchbox", { name: "搜索供应商" }).fill(provider.url + path);
    await page.getByRole("button", { name: kind, exact: true }).click();
    await page.getByLabel("API Key", { exact: true }).fill(key);
    await add.click();
  }
  // Ends with the view for adding open again, as the next `addRelay` needs it.
  async function seeItWork(): Promise<void> {
    await page.getByText("模型 riziro-small 生成测试成功").waitFor();
    await page.getByRole("button", { name: "返回渠道列表" }).click();
    await add.click();
  }
  await page.keyboard.press("ControlOrMeta+,");
  await page.getByRole("searchbox", { name: "搜索设置" }).fill(provider.url);
  await page.getByRole("button", { name: "用这个地址添加渠道" }).click();
  await expect.poll(() => page.getByRole("searchbox", { name: "搜索供应商" }).inputValue()).toBe(provider.url);
  // Each kind gets the bare address, the one with a version and the full one of a request. All six
  // must end in a successful generation, so the app has to find the same service from each.
  for (const [kind, paths] of [
    ["自定义（OpenAI 兼容）", ["", "/v1/", "/v1/chat/completions"]],
    ["Anthropic 兼容格式", ["", "/v1", "/v1/messages"]],
  ] as const) {
    for (const path of paths) {
      await addRelay(kind, path);
      await seeItWork();
    }
  }

  await addRelay("自定义（OpenAI 兼容）", "/no-catalog/v1");
  await page.getByText("这个地址没有提供模型列表").waitFor();
  // The app itself must lead to the field for the model, as the name is typed without a click.
  await expect.poll(() => focused(page)).toBe("模型 ID");
  await page.keyboard.type("riziro-small");
  await add.click();
  await seeItWork();
});

test("a question without any channel leads to one and is kept; notices leave the main buttons free", async ({
  startRiziro,
}) => {
  const provider = await startProvider();
  // The conversation is there from the start, so a message can be written before any channel
  // exists.
  const page = await (await startRiziro({ home: homeWithOpenConversations([{ title: "新对话" }]) })).mainWindow();
  const notices = page.locator("[data-sonner-toast]");
  async function expectFree(button: Locator): Promise<void> {
    for (const [width, height] of [
      [800, 600],
      [1100, 900],
      [1400, 1000],
    ] as const) {
      await page.setViewportSize({ width, height });
      // Notices do not run out while the pointer is on them, so this one stays to be measured.
      await notices.first().hover();
      const [free, notice] = [(await button.boundingBox())!, (await notices.first().boundingBox())!];
      // Two rectangles are apart if one begins where the other ends, or beyond, in at least one
      // direction. A notice from 20 to 80 and a button from 540 down are apart by the first line;
      // touching edges are allowed.
      const isApart =
        free.y >= notice.y + notice.height ||
        notice.y >= free.y + free.height ||
        free.x >= notice.x + notice.width ||
        notice.x >= free.x + free.width;
      expect(isApart, `${width} × ${height}`).toBe(true);
    }
  }
  await send(page, "有人吗");
  await expectFree(page.getByRole("button", { name: /^发送/ }));
  await notices.getByRole("button", { name: "添加渠道" }).click();

  await page.getByRole("button", { name: "自定义（OpenAI 兼容）" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "添加渠道" }).click();
  await page.getByRole("dialog").getByRole("alert").getByText("请填写服务端点").waitFor();
  // Typed without a click: the refused attempt must have put the focus into the endpoint field.
  await page.keyboard.type(provider.url);
  await page.getByLabel("API Key", { exact: true }).fill(key);
  await page.keyboard.press("Enter");
  await page.getByText("生成测试成功").waitFor();
  await page.getByRole("button", { name: "关闭设置" }).click();
  // Nothing is written again, so the question can reach the provider only if the message box has
  // kept it.
  await composerOf(page).press("Enter");
  await expect.poll(() => lastAsked(provider)).toContain("有人吗");
});

test("whatever a provider does wrong is said in one sentence", async ({ startRiziro }) => {
  const elsewhere = await startProvider();
  // Its redirect leads to the other provider, whose list of requests then tells whether the app
  // followed.
  const provider = await startProvider(`${elsewhere.url}/v1/models`);
  const page = await (await startRiziro()).mainWindow();
  await page.getByRole("button", { name: "添加渠道" }).click();
  await page.getByRole("button", { name: "Anthropic", exact: true }).click();
  const address = page.getByLabel("服务端点");
  await address.fill(provider.url);
  await page.getByLabel("API Key", { exact: true }).fill(key);
  await page.getByRole("button", { name: "获取模型" }).click();
  // With the right address all is well, so the complaints below come from the address alone, which
  // is all that changes.
  await page.getByRole("switch", { name: "启用 Riziro Small" }).waitFor();

  await address.fill(`${provider.url}/html`);
  await page.getByRole("button", { name: "测试连接" }).click();
  await page.getByText(/^连接测试失败：返回的是网页/).waitFor();
  await address.fill(`${provider.url}/repeating-catalog`);
  await page.getByRole("button", { name: "获取模型" }).click();
  await page.getByText("模型目录分页未前进").waitFor();
  await address.fill("http://127.0.0.1:1");
  await page.getByRole("button", { name: "测试连接" }).click();
  await page.getByText(/^连接测试失败：127.0.0.1:1 拒绝连接/).waitFor();
  await address.fill(`${provider.url}/redirect`);
  await page.getByRole("button", { name: "测试连接" }).click();
  await page.getByText("为保护密钥没有跟随").waitFor();
  // Not even a request without the key may have gone there.
  expect(elsewhere.requests).toEqual([]);

  await address.fill(`${provider.url}/silence`);
  await page.getByRole("button", { name: "获取模型" }).click();
  await page.getByRole("button", { name: "测试连接" }).click();
  // Both actions are under way at once and have sent three requests between them, none of which is
  // answered.
  await expect.poll(() => provider.requests.filter(({ path }) => path.startsWith("/silence")).length).toBe(3);
  await page.getByRole("button", { name: "取消" }).last().click();
  await page.getByText("请求已取消").waitFor();
  const abandoned = () => provider.requests.filter(({ isAbandoned }) => isAbandoned).map(({ path }) => path);
  // Cancelling ends the catalog's request and leaves those of the connection test alone. This is
  // checked before the test reaches its 15 seconds, as it may give up its own requests then.
  await expect.poll(abandoned).toEqual(["/silence/v1/models"]);
  await page.getByText("连接测试超时（15 秒），请重试").waitFor();
});

test("a saved channel saves its changes, also those that were typed last", async ({ startRiziro }) => {
  const provider = await startProvider();
  let riziro = await startRiziro();
  let page = await riziro.mainWindow();
  // The channel starts with a key that the provider does not accept, so a right one later on must
  // be the one typed in the form.
  await page.evaluate(
    (baseUrl) =>
      window.desktopAPI.createChannel({
        name: "网关",
        provider: "custom",
        baseUrl,
        apiKey: "sk-old",
        enabled: true,
        models: [{ id: "riziro-small", name: "riziro-small", enabled: true, source: "manual" }],
      }),
    `${provider.url}/v1`,
  );
  await openSettings(page, "模型渠道");
  await page.getByRole("button", { name: "编辑" }).click();
  await page.getByLabel("供应商名称").fill("公司内部的模型网关");
  await page.getByLabel("模型 ID").fill("riziro-large");
  await page.keyboard.press("Enter");
  await expect.poll(() => enabledModels(page)).toEqual(["riziro-small", "riziro-large"]);
  await page.getByRole("button", { name: "移除 riziro-small" }).click();
  await expect.poll(() => enabledModels(page)).toEqual(["riziro-large"]);
  await page.getByLabel("API Key", { exact: true }).fill(key);
  // The window closes right after the last input, with no pause for saving. Playwright skips the
  // page's unload handlers unless told otherwise, and with this option it does not wait for the
  // closing, so the exit is awaited separately.
  await page.close({ runBeforeUnload: true });
  await riziro.exit;

  riziro = await startRiziro({ home: riziro.home });
  page = await riziro.mainWindow();
  await openSettings(page, "模型渠道");
  await page.getByText("公司内部的模型网关").click();
  await page.getByRole("button", { name: "测试连接" }).click();
  await page.getByText("riziro-large 生成测试成功").waitFor();
  // The whole list has one entry, so the edits themselves sent nothing, and the key typed last was
  // saved.
  expect(asked(provider)).toEqual(["/v1/chat/completions right"]);

  await page.getByRole("button", { name: "返回渠道列表" }).click();
  await page.getByRole("button", { name: "删除" }).click();
  await page.getByRole("button", { name: "删除渠道" }).click();
  await page.getByRole("button", { name: "DeepSeek" }).waitFor();
  // The setting must not go on naming a channel that is gone.
  expect(await page.evaluate(() => window.desktopAPI.getSettings())).not.toHaveProperty("agentChannelId");
  // Looks at all names that contain channels.json, so a copy kept beside the file would be found
  // if it still held the address.
  const files = readdirSync(riziro.root).filter((name) => name.includes("channels.json"));
  expect(files.filter((name) => readFileSync(path.join(riziro.root, name)).includes(provider.url))).toEqual([]);
});

test("channels that cannot be read stay as they are, and their owner is told what to do", async ({ startRiziro }) => {
  const newer = JSON.stringify({ version: 2, channels: [] });
  const riziro = await startRiziro({ files: { ".riziro/channels.json": newer } });
  const file = path.join(riziro.root, "channels.json");
  const page = await riziro.mainWindow();
  await openSettings(page, "模型渠道");
  const settings = page.getByRole("dialog");
  await settings.getByText(`请更新 Riziro，或修复、移走 ${file} 后重试`).waitFor();
  // Showing the message must not write: the file is the same to the letter.
  expect(readFileSync(file, "utf8")).toBe(newer);

  // Moved while the app runs, so the retry has to look at the disk again. Without a file it offers
  // the providers as on a first start.
  renameSync(file, `${file}.newer`);
  await settings.getByRole("button", { name: "重试" }).click();
  await settings.getByRole("button", { name: "DeepSeek" }).waitFor();
});

/**
 * Asks the app for its channels, not the switches in the window. It knows just the first channel
 * and gives undefined if there is none, so a poll goes on until one is there.
 */
const enabledModels = (page: Page) =>
  page.evaluate(async () => {
    const [channel] = await window.desktopAPI.listChannels();
    return channel?.models.filter(({ enabled }) => enabled).map(({ id }) => id);
  });
