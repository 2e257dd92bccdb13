/*
 * Sets up scenes of the model channel settings: choosing a provider, filling in and testing a
 * channel, the list, deletion, unsaved changes and a damaged configuration. Scenes that test a
 * connection start a local model provider and point the channel at it. List scenes create their
 * channels through the desktop API and then open the settings.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { startModelProvider } from "../../tools/model-provider";
import { openSettings } from "../frame/settings-dialog";
import type { Screen } from "./screen";

const longName = "公司内部统一模型网关（研发中心专用，仅限内网访问）";

export const channelScreens: Screen[] = [
  { name: "channels-providers", show: (page) => page.getByRole("button", { name: "添加渠道" }).click() },
  {
    name: "channels-new",
    async show(page) {
      await page.getByRole("button", { name: "添加渠道" }).click();
      await page.getByRole("button", { name: "DeepSeek" }).click();
    },
  },
  { name: "channels-tested", show: (page) => addTestedChannel(page, "sk-right") },
  { name: "channels-wrong-key", show: (page) => addTestedChannel(page, "sk-wrong") },
  {
    name: "channels-waiting",
    async show(page) {
      const provider = await startModelProvider({ key: "sk-right" });
      // The scene ends with requests still running, so the provider must outlive `show`. Closing
      // it together with the page keeps those requests pending while the scene is visible.
      page.once("close", () => void provider.close());
      await page.getByRole("button", { name: "添加渠道" }).click();
      await page.getByRole("button", { name: "xAI Grok" }).click();
      await page.getByLabel("服务端点").fill(`${provider.url}/silence/v1`);
      await page.getByLabel("API Key", { exact: true }).fill("sk-right");
      await page.getByRole("button", { name: "获取模型" }).click();
      await page.getByRole("button", { name: "测试连接" }).click();
    },
  },
  { name: "channels-list", show: showList },
  {
    name: "channels-delete",
    async show(page) {
      await showList(page);
      // `nth` counts from zero, so this is the second delete button on the page.
      await page.getByRole("button", { name: "删除" }).nth(1).click();
    },
  },
  {
    name: "channels-unsaved",
    async show(page) {
      await showList(page);
      await page.getByText(longName).click();
      await page.getByLabel("服务端点").fill("gateway.example.com");
      await page.getByText("Agent 设置").click();
      await page.getByRole("switch", { name: "Pi 内核" }).scrollIntoViewIfNeeded();
    },
  },
  {
    name: "channels-damaged",
    async show(page, { root }) {
      // A lone brace is not valid JSON. The page is reloaded after the write so that it meets the
      // broken file, and the settings are opened only once their button is back.
      writeFileSync(path.join(root, "channels.json"), "{");
      await page.reload();
      await page.getByRole("button", { name: "打开设置" }).waitFor();
      await openSettings(page, "模型渠道");
      await page.getByRole("dialog").getByText("渠道配置损坏").waitFor();
    },
  },
];

async function showList(page: Page): Promise<void> {
  // The callback runs in the browser and can't see this module's constants, so `longName` is
  // passed in as an argument.
  await page.evaluate(async (name) => {
    const channels = { deepseek: "DeepSeek", custom: name, xai: "xAI Grok", ollama: "本机 Ollama" };
    // Each creation is awaited before the next, so the channels are made in the order written
    // here. Ollama alone is created disabled, which gives the list both states.
    for (const [provider, label] of Object.entries(channels)) {
      await window.desktopAPI.createChannel({
        name: label,
        provider,
        baseUrl: "http://127.0.0.1:1/v1",
        apiKey: "sk-1",
        enabled: provider !== "ollama",
        models: [{ id: "riziro-small", name: "Riziro Small", enabled: true }],
      });
    }
  }, longName);
  await openSettings(page, "模型渠道");
  await page.getByText(longName).hover();
}

async function addTestedChannel(page: Page, key: string): Promise<void> {
  // Two named models plus `riziro-0` to `riziro-39` make 42, enough for a long list.
  const models = ["gpt-5.5", "gpt-6", ...Array.from({ length: 40 }, (_, number) => `riziro-${number}`)];
  // The provider accepts only `sk-right`, whatever key the caller types, so the `key` argument
  // decides between success and refusal.
  const provider = await startModelProvider({ key: "sk-right", models: models.map((id) => ({ id, name: id })) });
  await page.getByRole("button", { name: "添加渠道" }).click();
  // Names match by substring unless `exact` is set, so another button whose name contains OpenAI
  // would make the click ambiguous.
  await page.getByRole("button", { name: "OpenAI", exact: true }).click();
  await page.getByLabel("供应商名称").fill(longName);
  await page.getByLabel("服务端点").fill(`${provider.url}/v1`);
  await page.getByLabel("API Key", { exact: true }).fill(key);
  await page.getByRole("button", { name: "添加渠道" }).click();
  // Either outcome ends the wait, which lets one function serve both the right and the wrong key.
  // The provider may close only after that, since the test still needs its answer.
  await page
    .getByText(/生成测试成功|API Key 无效/)
    .first()
    .waitFor();
  await provider.close();
}
