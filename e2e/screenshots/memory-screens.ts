/*
 * Photographs the agent's memory page and the user's profile page, both filled and empty. One set
 * of home files, built once when the module loads, serves the filled screens; the empty ones start
 * an agent without them. The show functions open a page by its button and wait for words that come
 * from those files, so texts here and there must change together.
 */
import type { Page } from "playwright-core";
import { askAgent } from "../frame/agent";
import type { Screen } from "./screen";

const notes = ".riziro/agent-workspaces/default/.riziro/memory";
const memory = ".riziro/global-memory";

/** Half a year, with weekends and a busy month. */
function tokenUsage(): string {
  // Gives the UTC date as YYYY-MM-DD, the given number of days before now.
  const day = (back: number) => new Date(Date.now() - back * 86_400_000).toISOString().slice(0, 10);
  // Runs from 180 days ago to yesterday, oldest first. A day is dropped when back % 7 is 0 or 1,
  // so the gaps are counted from today and need not fall on calendar weekends; 129 days remain.
  // The multiplication scatters the amounts without randomness: back = 2 gives 15,838 plus 60,000
  // for the busy period, 75,838 tokens, while back = 40 gets no extra and stays at 46,760.
  const daily = Array.from({ length: 180 }, (_, place) => 180 - place).flatMap((back) =>
    back % 7 < 2 ? [] : { date: day(back), tokens: ((back * 7919) % 90_000) + (back < 40 ? 60_000 : 0) },
  );
  return JSON.stringify({ version: 1, lastFinalizedDate: day(1), daily, cachedAt: Date.now() });
}

/**
 * Paths are relative to the home folder. Long file and device names are there to strain the
 * layout, and the wiki links, front matter and quote give the Markdown view something to render.
 */
const homeFiles = {
  [`${notes}/MEMORY.md`]: "# 索引\n\n- [[发布流程]]：上线前要做的检查\n- [[客户]]：谁负责什么\n",
  [`${notes}/发布流程.md`]:
    "---\nname: 发布流程\n---\n\n## 上线前\n\n1. 在服务器上更新证书，否则部署会失败\n2. 跑一遍 `npm test`\n\n> 2026 年 11 月改成每周三发布。见 [[客户|客户名单]]。\n",
  [`${notes}/客户/一个名字特别长的客户在这里留下了一份同样很长的沟通记录.md`]: "联系人换成了王芳，部署窗口在周三晚上。",
  ".riziro/agent-workspaces/default/workspace-files/.context/memory-archive/2026-10 数据库迁移.md":
    "旧库保留到年底。部署脚本已经归档。",
  ".riziro/agent-workspaces/default/workspace-profile.md": "这个工作区负责官网。\n",
  [`${memory}/user-profile.md`]:
    "# 用户背景\n\n## 职业与角色\n\n产品经理，负责移动端\n\n## 所在地\n\n上海\n\n## 团队约定\n\n需求先评审再排期。\n\n- 正在学日语，准备明年去东京的分公司工作半年\n",
  [`${memory}/preferences.md`]: "# 工作方式\n\n## 回复风格\n\n先给结论，少用术语\n\n- 讨厌弹窗\n",
  [`${memory}/inferences.md`]: "# 推断\n\n- [推断] 习惯晚上工作\n",
  [`${memory}/devices.md`]:
    "# 设备\n\n<!-- riziro:devices -->\n- [device-a]|computer 书房里那台名字特别长、用来剪视频和跑模型的台式电脑\n- [device-b]|phone 工作手机\n<!-- /riziro:devices -->\n",
  ".riziro/agent-workspaces/default/token-usage.json": tokenUsage(),
  ".riziro/user-profile.json": JSON.stringify({ userName: "李明", avatar: "" }),
};

const openPage = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

export const memoryScreens: Screen[] = [
  {
    name: "agent-memory",
    agent: { homeFiles },
    async show(page) {
      await openPage(page, "Agent 记忆");
      await page.getByRole("treeitem", { name: "发布流程.md" }).click();
      await page.getByText("每周三发布").waitFor();
    },
  },
  {
    name: "agent-memory-search",
    agent: { homeFiles },
    // The word 部署 occurs in three of the files, among them the archived one, so the list has
    // several hits. The click then picks 发布流程 among them.
    async show(page) {
      await openPage(page, "Agent 记忆");
      await page.getByRole("searchbox").fill("部署");
      await page.getByRole("button", { name: /发布流程/ }).click();
      await page.getByText("每周三发布").waitFor();
    },
  },
  {
    name: "agent-memory-empty",
    agent: {},
    // MEMORY.md is expected in the tree although no home files were given.
    async show(page) {
      await openPage(page, "Agent 记忆");
      await page.getByRole("treeitem", { name: "MEMORY.md" }).waitFor();
    },
  },
  {
    name: "user-profile",
    agent: { homeFiles },
    async show(page) {
      await openPage(page, "我的画像");
      await page.getByText("设备与基础设施").waitFor();
    },
  },
  {
    name: "user-profile-end",
    agent: { homeFiles },
    // The button is clicked before scrolling, so the foot of the page is brought into view with
    // whatever the click has added.
    async show(page) {
      await openPage(page, "我的画像");
      await page.getByRole("button", { name: "添加服务器" }).click();
      await page.getByRole("button", { name: "管理记忆文件" }).scrollIntoViewIfNeeded();
    },
  },
  {
    name: "user-profile-empty",
    agent: {},
    async show(page) {
      await openPage(page, "我的画像");
      await page.getByText("设备与基础设施").waitFor();
    },
  },
  {
    name: "agent-knows-name",
    agent: { homeFiles },
    replies: [{ steps: [{ say: "你好，李明！" }] }],
    // The greeting is scripted. It matches the userName in the home files by hand, so change both
    // together.
    async show(page) {
      await askAgent(page, "帮我看看下周的安排，有没有撞期的会");
    },
  },
  {
    name: "user-profile-files",
    agent: { homeFiles },
    async show(page) {
      await openPage(page, "我的画像");
      await page.getByRole("button", { name: "打开用户背景文件" }).click();
      await page.getByText("正在学日语").waitFor();
    },
  },
];
