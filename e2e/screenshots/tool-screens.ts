/*
 * Describes the pictures of chat tools and system prompts. The tool screens first run setUpTools,
 * which starts a local search service and registers tools through the app's own API, and only then
 * open the view they show. The service lives as long as the page, so these screens need no
 * surroundings. Where a conversation is shown, the model's turns are scripted in replies.
 */
import type { Page } from "playwright-core";
import { startSearchService } from "../../tools/search-service";
import { ask } from "../frame/chat";
import { openSettings } from "../frame/settings-dialog";
import type { Screen } from "./screen";

/**
 * Long on purpose of the layout: it serves as a tool name and as a prompt name, and the clicks
 * below rely on its beginning, "查询".
 */
const longName = "查询公司内部知识库（研发中心专用，仅限内网访问，结果每小时更新一次）";

async function setUpTools(page: Page): Promise<void> {
  const key = "tvly-right";
  const search = await startSearchService({ key });
  // Tied to the page because setUpTools returns nothing its caller could close. The handler does
  // not wait for the closing to finish.
  page.once("close", () => void search.close());
  // Both tools post to the same service and differ only in the path. The double braces are not
  // template literal syntax, so "{{keyword}}" and "{{body}}" reach the app unchanged as
  // placeholders of the tool.
  const tools = [
    { id: "knowledge", name: longName, place: "echo/knowledge/articles/search" },
    { id: "weather", name: "天气", place: "weather" },
  ].map(({ id, name, place }) => ({
    id,
    name,
    description: `${name}：按关键词查找，返回最相关的几条记录。`,
    category: "custom" as const,
    httpConfig: {
      method: "POST",
      urlTemplate: `${search.url}/${place}?language=zh-CN&keyword={{keyword}}`,
      headers: { authorization: `Bearer ${key}` },
      bodyTemplate: "{{body}}",
      resultPath: "received",
    },
  }));
  await page.evaluate(
    async ({ tools, credentials }) => {
      const { createCustomChatTool, updateChatToolCredentials, updateChatToolState } = window.desktopAPI;
      await updateChatToolCredentials("web-search", credentials);
      // The tools are created before the loop below switches them on by id, because "knowledge"
      // and "weather" do not exist until then.
      for (const tool of tools) await createCustomChatTool(tool);
      for (const id of ["web-search", "knowledge", "weather"]) await updateChatToolState(id, { enabled: true });
    },
    { tools, credentials: { apiKey: key, baseUrl: search.url } },
  );
}

async function openPrompts(page: Page): Promise<void> {
  await page.getByRole("button", { name: /^提示词: / }).click();
  await page.getByRole("menuitem", { name: "编辑提示词" }).click();
}

export const toolScreens: Screen[] = [
  {
    name: "tools-settings",
    async show(page) {
      await setUpTools(page);
      await openSettings(page, "Chat 工具");
      await page.getByRole("button", { name: "测试连接" }).click();
      // The test goes to the local service with the key it was started with, so it succeeds
      // without a network.
      await page.getByText("连接成功").waitFor();
    },
  },
  {
    name: "tools-results",
    chat: {},
    replies: [
      {
        steps: [
          { call: "weather", with: { keyword: "昆明" } },
          { call: "knowledge", with: { keyword: "轮作" } },
          { call: "web_search", with: { query: "阳台上适合种什么菜" } },
        ],
      },
      { steps: [{ say: "日照够四个小时的话，从小葱和生菜开始最省心。" }] },
    ],
    async show(page) {
      await setUpTools(page);
      await ask(page, "阳台上适合种什么菜？");
      // The clicks run in this order, starting with the line that sums up the run, then one per
      // call. The name of a custom tool follows "调用", so /^调用 查询/ finds the tool with the long
      // name.
      for (const name of [/^运行了/, /调用 天气/, /^调用 查询/, /^搜索网页/])
        await page.getByRole("button", { name }).click();
    },
  },
  {
    name: "tools-picker",
    chat: {},
    async show(page) {
      await setUpTools(page);
      // Has to follow setUpTools, which would otherwise store its own key over this one. The two
      // custom tools are unaffected, as they carry their key in a header.
      await page.evaluate(() => window.desktopAPI.updateChatToolCredentials("web-search", { apiKey: "" }));
      await page.getByRole("button", { name: "工具", exact: true }).click();
    },
  },
  {
    name: "prompts",
    chat: { conversations: [{ title: "周报", messages: ["帮我润色这周的周报", "好的，请把原文发给我。"] }] },
    async show(page) {
      for (const name of ["译者", longName, ""]) {
        // The name is passed as an argument because the function runs in the page, where the loop
        // variable does not exist.
        await page.evaluate((name) => window.desktopAPI.createSystemPrompt({ name, content: "" }), name);
      }
      await openPrompts(page);
      // Hovering brings the row into the state a pointer gives it, here on the row with the
      // longest name.
      await page.getByRole("listitem").filter({ hasText: longName }).hover();
    },
  },
];
