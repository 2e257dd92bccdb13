/*
 * Sets up scenes of the agent's timeline: a turn that is running, answered, opened up, stopped,
 * refused or retrying, and a stored log full of notices. Most scenes play scripted replies and
 * stop at a visible text or button. The notices scene skips the model and writes its entries
 * straight into the session's log.
 */
import type { Page } from "playwright-core";
import { askAgent, sessionInFront, turnHasEnded } from "../frame/agent";
import {
  failingProgram,
  mending,
  storedCall,
  storedNotice,
  storedPrompt,
  storedReply,
  storeLog,
} from "../frame/agent-stories";
import { send } from "../frame/chat";
import type { Screen } from "./screen";

const task = "购物车的测试失败了，帮我修好";
/**
 * Serves both as the question's text and as the key of its answer in the stored call, so the two
 * must stay identical.
 */
const question = "折扣要不要也算上运费？";
/**
 * Several rows may match a name, and `first()` keeps the click from failing on more than one
 * match.
 */
const press = (page: Page, name: RegExp) => page.getByRole("button", { name }).first().click();
/**
 * Returned for every request in the retry scene, so no attempt succeeds and the retry counter can
 * reach 2.
 */
const overloaded = { refusal: { status: 529, message: "Overloaded" } };

export const agentTimelineScreens: Screen[] = [
  {
    name: "agent-turn-running",
    agent: { files: failingProgram },
    replies: [
      ...mending.slice(0, 3),
      { steps: [{ call: "Bash", with: { command: "sleep 60 && node cart.test.mjs" } }] },
    ],
    // The first three scripted steps run as usual, then a 60-second sleep keeps the command
    // running while the scene is shown.
    async show(page) {
      await send(page, task);
      await page.getByText("正在运行命令：sleep").waitFor();
    },
  },
  {
    name: "agent-turn-answered",
    agent: { files: failingProgram },
    replies: mending,
    async show(page) {
      await askAgent(page, task);
      await page.getByText("改动只有一行").hover();
      await press(page, /^选择此块/);
      await page.getByText("满减的逻辑").click();
    },
  },
  {
    name: "agent-turn-opened",
    agent: { files: failingProgram, runtime: "claude" },
    replies: mending,
    async show(page) {
      await askAgent(page, task);
      // Pressed in order, one at a time. Each click waits for its button, so a row that appears
      // only after an earlier one was opened is still found.
      for (const name of [/^执行过程/, /^搜索内容/, /^读取文件/, /运行命令/]) await press(page, name);
    },
  },
  {
    name: "agent-turn-troubles",
    agent: {},
    replies: [
      { steps: [{ say: "我来等一等。" }, { call: "Bash", with: { command: "sleep 600" } }] },
      { refusal: { status: 401, message: "invalid x-api-key" } },
    ],
    async show(page) {
      await send(page, "等十分钟");
      await page.getByText("正在运行命令").waitFor();
      await press(page, /^停止/);
      // The stopped turn must be over before the next question, which then receives the second
      // scripted reply, the 401 refusal.
      await turnHasEnded(page);
      await askAgent(page, "再试一次");
    },
  },
  {
    name: "agent-turn-retrying",
    agent: { answer: () => overloaded },
    async show(page) {
      await send(page, task);
      await press(page, /^重试 2\//);
    },
  },
  {
    name: "agent-notices",
    agent: {},
    async show(page, riziro) {
      storeLog(riziro, await sessionInFront(page), [
        storedPrompt(
          "<attached_files>\n- 需求说明.docx: /nowhere/需求说明.docx\n</attached_files>\n按这份说明改结算页",
        ),
        ...storedCall("Glob", { pattern: "src/**/*.ts" }, "src/cart.ts\nsrc/checkout/页面.ts"),
        ...storedCall("AskUserQuestion", { questions: [{ question }] }, "已回答", {
          answers: { [question]: "不算运费" },
        }),
        ...storedCall("Write", { file_path: "src/discount.ts", content: "export const rate = 0.9;\n" }, "ok"),
        ...storedCall("mcp__tickets__lookup", { query: "结算页" }, '{"编号":1024,"状态":"进行中"}'),
        storedNotice("permission_denied", { tool_name: "Bash", message: "计划模式下不能运行会改动文件的命令" }),
        storedNotice("compact_boundary"),
        storedReply("结算页已经改好。"),
        storedPrompt("再跑一遍测试"),
        storedNotice("interruption_record", { message: "已手动停止" }),
      ]);
      // The log was written behind the page's back, so a reload makes the page read it.
      await page.reload();
      await page.getByText("上下文已压缩").waitFor();
    },
  },
];
