/*
 * Builds stored conversations before the app starts and photographs the ways to move through them:
 * tree, side by side, minimap, search and tab preview. The home functions receive the settings,
 * write a home folder and return its path; the show functions then work on what the app has
 * loaded. The numbers they wait for follow from the messages below.
 */
import path from "node:path";
import { createConversationStore } from "@riziro/storage/conversations";
import { layoutOf } from "@riziro/storage/root";
import type { Page } from "playwright-core";
import { homeWithOpenConversations } from "../frame/stored-conversations";
import type { Screen } from "./screen";

/**
 * User and assistant alternate, beginning with the user. The word 周报 stands in the first two texts
 * and in none of the others, which the search screen counts on.
 */
const turns = [
  "帮我看看这份周报，哪里可以写得更清楚？",
  "先把**结论**放到最前面，再用三个数字说明周报里的进展：\n\n1. 新增客户 12 家\n2. 回款 340 万\n3. 延期项目 1 个",
  "延期的原因要不要写？",
  "要写，但只写一句：原因、影响和新的日期。细节放到附录里，读的人需要时自己会去看。",
  "换成给客户看的版本，语气正式一些，不要提内部的人员调整",
  "好的。对外的版本去掉了内部数字，保留交付日期和下一步安排。",
];
/**
 * Repeats the six texts twenty times: 120 messages, or 60 rounds of question and answer. The
 * search for 周报 thus finds 2 × 20 = 40 messages.
 */
const long = Array.from({ length: 120 }, (_, index) => turns[index % turns.length]!);

const withBranches = (settings: object) => {
  const home = homeWithOpenConversations([{ title: "周报修改", messages: turns }], settings);
  const store = createConversationStore({
    ...layoutOf(path.join(home, ".riziro")),
    // The store asks for these callbacks; there are no attachments here, so they do nothing.
    deleteConversationAttachments: () => {},
    deleteAttachment: () => {},
  });
  const { id } = store.listConversations()[0]!;
  // Index 2 is the user's second question. It is read before the loop, so both forks start from
  // the same original message.
  const second = store.getConversationBranch(id)[2]!;
  for (const content of ["数字太多了，能不能只留一个？", "翻译成英文"]) {
    store.forkBranchAt(id, second.id, { role: "user", content });
    // The fork has just added a user message, so the tail begins with the assistant: index 0 is
    // the assistant, 1 the user, and so on through five messages. Starting at turns[0] would break
    // the alternation.
    for (const [index, content] of turns.slice(1).entries()) {
      store.appendBranchTail(id, { role: index % 2 ? "user" : "assistant", content });
    }
  }
  store.updateContextDividers(id, [store.getConversationBranch(id)[3]!.id]);
  return home;
};
const longOnes = (settings: object) =>
  homeWithOpenConversations(
    ["周报修改", "关于第三季度华东区经销商返利政策调整的讨论"].map((title) => ({ title, messages: long })),
    settings,
  );

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name });

export const navigationScreens: Screen[] = [
  {
    name: "navigation-tree",
    home: withBranches,
    async show(page) {
      await button(page, "对话节点树").click();
      await page.getByRole("tree").press("Home");
      await page.getByText("助手回复（1 条）").waitFor();
    },
  },
  {
    name: "navigation-side-by-side",
    home: withBranches,
    async show(page) {
      await button(page, "并排模式").click();
      await page.getByRole("heading", { name: "助手回复" }).waitFor();
    },
  },
  {
    name: "navigation-minimap",
    home: longOnes,
    async show(page) {
      await button(page, /^跳转到第 7 轮/).click();
      await page.getByText("正在查看较早的消息").waitFor();
      await button(page, /^跳转到第 31 轮/).hover();
    },
  },
  {
    name: "navigation-search",
    home: longOnes,
    async show(page) {
      await button(page, "搜索消息").click();
      await page.getByRole("searchbox").fill("周报");
      await page.getByText("40 条消息匹配").waitFor();
    },
  },
  {
    name: "navigation-preview",
    home: longOnes,
    // Waiting for the minimap of the open conversation makes sure it has loaded before the pointer
    // moves to the other tab.
    async show(page) {
      await button(page, /^跳转到第 1 轮/).waitFor();
      await page.getByRole("tab", { name: /^关于/ }).hover();
      await page.getByText("120 条").waitFor();
    },
  },
];
