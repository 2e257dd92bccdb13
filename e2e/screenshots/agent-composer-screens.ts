/*
 * Sets up the agent composer's scenes: menus, a pending permission, a question, a plan, and two
 * settings pages. An entry pairs its starting state and scripted replies with a `show` function
 * that drives the page until the wanted state is visible. Scenes that need a pending request go
 * through `ask`, which returns once the banner is up, and then act on that banner or on the
 * composer.
 */
import type { Page } from "playwright-core";
import { askAgent, bannerOf, bash, reply } from "../frame/agent";
import { composerOf, send } from "../frame/chat";
import { openSettings } from "../frame/settings-dialog";
import type { Screen } from "./screen";

const asking = { permissionMode: "auto" } as const;
/**
 * The edit scene uses this text three times: as the file on disk, as `old_string`, and as the base
 * of `new_string`, where `replace` turns the first `-=` into `+=`. The old string must equal the
 * file's content for the edit to match.
 */
const report =
  "export function total(rows) {\n  let sum = 0;\n  for (const row of rows) sum -= row.amount;\n  return sum;\n}\n";
const plan = `## 修复季度汇总

1. 阅读 \`report.js\` 和它的测试，确认符号写反的位置
2. 把 \`total\` 改为累加，并补上空列表的用例
3. 运行 \`npm test\`，确认全部通过

**不会改动**公开的函数签名。`;
/**
 * Only the first option has a `preview`, a Markdown table. The question scene selects that option
 * and then waits for a table, so removing the preview would leave it waiting.
 */
const questions = [
  {
    question: "报告用哪种**格式**？",
    header: "格式",
    multiSelect: false,
    options: [
      { label: "表格", description: "便于比较各个季度", preview: "| 季度 | 收入 |\n| --- | --- |\n| 一季度 | 1,280 |" },
      { label: "分段叙述", description: "便于直接贴进邮件" },
    ],
  },
  {
    question: "包括哪些部分？",
    header: "范围",
    multiSelect: true,
    options: ["收入", "成本"].map((label) => ({ label, description: label })),
  },
];

/**
 * Waits for the banner and not for the end of the turn, since the turn is still held up by the
 * request that the banner shows.
 */
async function ask(page: Page): Promise<void> {
  await send(page, "季度汇总的数字不对，帮我修一下");
  await bannerOf(page).waitFor();
}
/**
 * Takes the name first and the page later, so `open(/…/)` can serve directly as a `show` function
 * or be called inside one.
 */
const open = (name: RegExp) => (page: Page) => page.getByRole("button", { name }).click();

export const agentComposerScreens: Screen[] = [
  {
    name: "agent-models",
    agent: { runtime: "claude", providers: ["anthropic-compatible", "custom"] },
    show: open(/^模型与思考/),
  },
  { name: "agent-modes", agent: { permissionMode: "plan" }, show: open(/^计划模式/) },
  {
    name: "agent-context",
    agent: {},
    replies: [{ steps: [{ say: "季度汇总已经改好。" }], usage: { input: 148_260, output: 412 } }],
    async show(page) {
      // The usage figures come with this reply, so the turn has to run before the context button
      // is opened.
      await askAgent(page, "季度汇总的数字不对，帮我修一下");
      await open(/^上下文已用/)(page);
    },
  },
  { name: "agent-without-channel", agent: { providers: [] }, show: (page) => page.getByText("前往设置").waitFor() },
  {
    name: "agent-permission-queue",
    agent: asking,
    replies: [reply({ say: "先装好依赖，再运行测试。" }, bash("npm install --save-dev vitest"))],
    async show(page) {
      await ask(page);
      // Both messages are sent while the permission request is still open. The second repeats ten
      // characters twelve times, giving 120, so the queue holds a short entry and a long one.
      for (const text of ["顺便把 README 里的示例也更新一下", "最后写一段变更说明，".repeat(12)])
        await send(page, text);
      // Filled in but not sent, so the composer keeps a draft beside the queued messages.
      await composerOf(page).fill("还有");
    },
  },
  {
    name: "agent-permission-danger",
    agent: asking,
    replies: [reply(bash("rm -rf build && git reset --hard"))],
    show: ask,
  },
  {
    name: "agent-permission-edit",
    agent: { ...asking, files: { ".github/report.js": report } },
    replies: [
      reply({
        call: "Edit",
        with: { file_path: ".github/report.js", old_string: report, new_string: report.replace("-=", "+=") },
      }),
    ],
    show: ask,
  },
  {
    name: "agent-question",
    agent: asking,
    replies: [reply({ call: "AskUserQuestion", with: { questions } })],
    async show(page) {
      await ask(page);
      await page.getByRole("option", { name: "表格" }).click();
      await page.getByRole("table").waitFor();
    },
  },
  {
    name: "agent-plan",
    agent: { permissionMode: "plan" },
    replies: [reply({ call: "ExitPlanMode", with: { plan, allowedPrompts: [{ tool: "Bash", prompt: "运行测试" }] } })],
    async show(page) {
      await ask(page);
      // The heading comes from the plan's own first line, so finding it shows that the Markdown
      // was rendered before Escape is pressed.
      await bannerOf(page).getByRole("heading", { name: "修复季度汇总" }).waitFor();
      await page.keyboard.press("Escape");
    },
  },
  { name: "agent-presets", agent: {}, show: open(/^预设：标准/) },
  { name: "settings-agent", agent: {}, show: async (page) => void (await openSettings(page, "Agent")) },
  { name: "settings-prompts", show: async (page) => void (await openSettings(page, "提示词")) },
];
