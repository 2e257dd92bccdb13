/*
 * Describes the pictures of the main window with its lists, tabs, search and dialogs. Most screens
 * start from a stored home that full or manyTabs builds out of conversations of different ages, so
 * the lists are filled before the app opens. The agent screen uses stored sessions and a scripted
 * answer instead, and brings two sessions into different states.
 */
import type { Page } from "playwright-core";
import { send } from "../frame/chat";
import { homeWithOpenConversations } from "../frame/stored-conversations";
import { storedSessionFiles } from "../frame/stored-sessions";
import type { Screen } from "./screen";

const longName = "关于第三季度华东区经销商返利政策调整以及后续合同条款修订的讨论（法务已确认版本）";
/**
 * The second message is also what "window-full" waits for, as a sign that the conversation is
 * drawn.
 */
const messages = ["帮我看看这份周报，哪里可以写得更清楚？", "先把结论放到最前面，再用三个数字说明周报里的进展。"];
const topics = ["出差报销", "Kubernetes 升级方案", "给房东的回信", "面试题整理", "读书笔记", "SQL 慢查询"];

/**
 * The 30 generated conversations repeat the six topics five times and have no tab. Their ages grow
 * with the square of the index, 1, 4, 13 and so on up to 2524 hours, so they crowd at the recent
 * end and thin out over months. The archived one is 9000 hours old, more than a year.
 */
const full = (settings: object) =>
  homeWithOpenConversations(
    [
      { title: "周报修改", messages },
      { title: longName, messages, hoursAgo: 2 },
      { title: "常用提示词", meta: { pinned: true }, hoursAgo: 200 },
      { title: "去年的周报模板", meta: { archived: true }, hasTab: false, hoursAgo: 9000 },
      ...Array.from({ length: 30 }, (_, index) => ({
        title: topics[index % topics.length]!,
        hasTab: false,
        hoursAgo: 1 + index * index * 3,
      })),
    ],
    settings,
  );
/**
 * Where the index is divisible by 3 the long title is used, which gives 8 long tabs among 24.
 */
const manyTabs = (settings: object) =>
  homeWithOpenConversations(
    Array.from({ length: 24 }, (_, index) => ({ title: index % 3 ? topics[index % topics.length]! : longName })),
    settings,
  );

/**
 * Limited to the list, because an open conversation has its title on a tab as well.
 */
const row = (page: Page, name: string) => page.getByRole("list", { name: "对话" }).getByRole("button", { name });

/**
 * The generated sessions are 9 hours apart, from 1 to 100 hours old.
 */
const agentSessions = storedSessionFiles([
  { title: "修复登录测试", permissionMode: "auto" },
  { title: longName },
  { title: "常用脚本", pinned: true, hoursAgo: 200 },
  { title: "首页改版", workspace: "官网", completedButUnconfirmed: true },
  ...Array.from({ length: 12 }, (_, index) => ({ title: topics[index % topics.length]!, hoursAgo: 1 + index * 9 })),
]);

export const windowScreens: Screen[] = [
  {
    name: "window-agents",
    agent: {
      homeFiles: agentSessions,
      // The answer depends on the message: "把它改好" contains "改好" and leads to a command, while
      // "总结一下" does not and gets silence, which keeps that session running.
      answer: ({ text }) => ({
        steps: [text.includes("改好") ? { call: "Bash", with: { command: "npm install left-pad" } } : "silence"],
      }),
    },
    async show(page) {
      await send(page, "把它改好");
      // The first session must be waiting for permission before the screen moves to another one.
      await page.getByRole("img", { name: "等待你处理" }).first().waitFor();
      await page.getByRole("list", { name: "会话", exact: true }).getByRole("button", { name: longName }).click();
      // Until this tab is selected, the next message could still go to the session that was in
      // front before.
      await page.getByRole("tab", { name: longName, selected: true }).waitFor();
      await send(page, "总结一下");
      await page.getByRole("img", { name: "正在运行" }).first().waitFor();
    },
  },
  {
    name: "window-tutorial",
    // The table belongs to the tutorial's content, so the wait covers its loading and not just the
    // click.
    show: (page) =>
      page
        .getByRole("button", { name: "使用教程" })
        .click()
        .then(() => page.getByRole("table").first().waitFor()),
  },
  { name: "window-full", home: full, show: (page) => page.getByText(messages[1]!).waitFor() },
  { name: "window-many-tabs", home: manyTabs, show: (page) => page.getByRole("tab").nth(5).click() },
  { name: "window-row-menu", home: full, show: (page) => row(page, "周报修改").click({ button: "right" }) },
  { name: "window-archive", home: full, show: (page) => page.getByRole("button", { name: "已归档的对话" }).click() },
  {
    name: "window-search",
    home: full,
    async show(page) {
      await page.getByRole("button", { name: "搜索对话" }).click();
      await page.getByRole("searchbox").fill("周报");
      await page.getByRole("option", { name: longName }).first().waitFor();
    },
  },
  {
    name: "window-deletion",
    home: full,
    async show(page) {
      // Playwright focuses the row before it presses the keys, so the shortcut applies to this
      // conversation. The question that follows is left unanswered, and nothing is deleted.
      await row(page, longName).press("Control+Delete");
      await page.getByRole("alertdialog").waitFor();
    },
  },
  {
    name: "window-notes",
    home: full,
    async show(page) {
      await page.getByRole("tab", { name: "草稿纸" }).click();
      await page.getByRole("textbox", { name: "草稿纸" }).fill(`# 今天\n\n- ${longName}`);
    },
  },
  {
    name: "window-narrow-list",
    home: full,
    async show(page) {
      // The width is changed first, since the button to unfold the sidebar is needed only when
      // there is no room for it.
      await page.setViewportSize({ width: 600, height: 700 });
      await page.getByRole("button", { name: "展开侧边栏" }).click();
    },
  },
];
