/*
 * Puts goals into five states to be photographed: running, blocked with details open, in the
 * editor, proposed by the agent, and listed after several runs. An entry pairs scripted model
 * replies with a show function that types into the composer and waits for a text proving the state
 * is reached. Replies are used up in order, so prompts and scripts have to stay in step.
 */
import type { Page } from "playwright-core";
import type { Script } from "../../tools/model-provider";
import { reply } from "../frame/agent";
import { composerOf } from "../frame/chat";
import type { Screen } from "./screen";

/**
 * One round of a goal takes two scripts: the tool call that reports the status, then a closing
 * sentence that ends the turn.
 */
const report = (status: string, summary: string, evidence: string[] = []): Script[] => [
  reply({ call: "mcp__goal__update_goal", with: { status, summary, evidence } }),
  reply({ say: "这一轮先到这里。" }),
];
/**
 * Two finished rounds, four scripts in all. A script placed after them is played in round three,
 * hence the waits for 第 3/50 轮.
 */
const progress = [
  ...report("continue", "读完了三份报价，整理出价格和交付时间。下一步核对售后条款。"),
  ...report("continue", "售后条款已经核对，差异写进了 对比.md。下一步写结论。"),
];
const objective = "把三家供应商的报价整理成一页对比，写出推荐哪一家和理由";

async function start(page: Page, goal = objective): Promise<void> {
  const editor = composerOf(page);
  await editor.pressSequentially(`/goal ${goal}`);
  await page.keyboard.press("Shift+Enter");
  await page.keyboard.type("@verify: 对比.md 里每一家都有价格、交付时间和售后条款");
  await page.keyboard.press("Enter");
}
/**
 * Without exact, the name would match any region whose name merely contains Goal.
 */
const barOf = (page: Page) => page.getByRole("region", { name: "Goal", exact: true });
const bypass = { permissionMode: "bypassPermissions" } as const;

export const goalScreens: Screen[] = [
  {
    name: "goal-running",
    agent: bypass,
    replies: [...progress, reply({ say: "我来写结论。" }, { waitMs: 15_000 })],
    async show(page) {
      await start(page);
      await barOf(page).getByText("第 3/50 轮").waitFor();
    },
  },
  {
    name: "goal-details",
    agent: bypass,
    replies: [...progress, ...report("blocked", "供应商乙的报价单缺少第二页，需要你补上。")],
    async show(page) {
      await start(page);
      await barOf(page).getByRole("status").filter({ hasText: "需要输入" }).waitFor();
      await page.getByRole("button", { name: "展开 Goal 详情" }).click();
      await page.getByText("归档 Goal（0）").waitFor();
    },
  },
  {
    name: "goal-editor",
    agent: bypass,
    replies: report("blocked", "供应商乙的报价单缺少第二页，需要你补上。"),
    async show(page) {
      await start(page);
      await barOf(page).getByRole("status").filter({ hasText: "需要输入" }).waitFor();
      await page.getByRole("button", { name: "编辑目标、契约与预算" }).click();
      await page.getByRole("dialog").waitFor();
    },
  },
  {
    name: "goal-proposal",
    agent: bypass,
    replies: [
      reply({
        call: "mcp__goal_proposal__propose_goal",
        with: {
          objective,
          rationale: "每份报价都要打开、摘录、再交叉核对，一轮做不完。",
          verification: "对比.md 里每一家都有价格、交付时间和售后条款",
          stopWhen: "报价单有缺页或互相矛盾时",
        },
      }),
      reply({ say: "我先看第一份报价。" }),
    ],
    async show(page) {
      await composerOf(page).pressSequentially("帮我比较这三家供应商");
      await page.keyboard.press("Enter");
      await page.getByText("建议为这件事建立一个 Goal").waitFor();
      await page.getByText("我先看第一份报价").waitFor();
    },
  },
  {
    name: "planning-goals",
    agent: bypass,
    replies: [
      ...report("complete", "对比写好了，推荐供应商甲。", ["对比.md 有三家的全部条款", "合计与报价单一致"]),
      ...report("blocked", "供应商乙的报价单缺少第二页，需要你补上。"),
      ...progress,
      reply({ say: "我来写结论。" }, { waitMs: 15_000 }),
    ],
    // Three goals share one list of replies: the first takes the complete report, the second the
    // blocked one, the third both progress rounds and the slow sentence. Waiting for each status
    // before the next start keeps a goal from eating its successor's scripts.
    async show(page) {
      await start(page, "整理去年的发票");
      await barOf(page).getByRole("status").filter({ hasText: "已完成" }).waitFor();
      await start(page);
      await barOf(page).getByRole("status").filter({ hasText: "需要输入" }).waitFor();
      await page.getByRole("button", { name: "新建会话" }).first().click();
      // The old session's bar must be gone first, or the next start could type into the session
      // being left.
      await barOf(page).waitFor({ state: "detached" });
      await start(page, "检查官网的每一个链接，修好打不开的");
      await barOf(page).getByText("第 3/50 轮").waitFor();
      await page.getByRole("button", { name: "Goal，" }).first().click();
      await page.getByText("最近结束（1）").waitFor();
    },
  },
];
