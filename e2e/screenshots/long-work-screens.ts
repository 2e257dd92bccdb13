/*
 * Shows an agent with work that outlasts its answer, and messages that queue up behind a running
 * turn. The two background screens share the wait function, while the queue screen scripts a reply
 * of its own that stays open.
 */
import type { Page } from "playwright-core";
import { send } from "../frame/chat";
import type { Screen } from "./screen";

const agent = { permissionMode: "bypassPermissions" } as const;

/** The demo's story, up to where the agent waits for its build. */
async function wait(page: Page): Promise<void> {
  await send(page, "在后台搭一个记账小站");
  await page.getByText("本轮已答复，后台任务仍在执行").waitFor();
  // The port number differs between runs, so any digits will do.
  await page.getByText(/^端口 \d+/).waitFor();
}

export const longWorkScreens: Screen[] = [
  { name: "background-waiting", agent, show: wait },
  {
    name: "background-output",
    agent,
    async show(page) {
      await wait(page);
      await page
        .getByRole("region", { name: "运行中任务" })
        .getByRole("button", { name: /的输出/ })
        .click();
      await page.getByText("已生成第 3 页").waitFor();
    },
  },
  {
    name: "queue-paused",
    agent,
    replies: [{ when: ({ toolNames }) => toolNames.length > 0, steps: [{ say: "我先跑一遍测试。" }, "silence"] }],
    // The scripted turn says one sentence and then falls silent, so it is still running when the
    // two further messages are sent. Each must appear in the queue before the next is sent, which
    // fixes their order, and the stop comes last, with both still waiting.
    async show(page) {
      await send(page, "把失败的测试修好");
      await page.getByText("我先跑一遍测试。").waitFor();
      for (const text of ["顺便把 README 也更新一下", "不要改动数据库的迁移文件，它们已经在生产环境执行过了"]) {
        await send(page, text);
        await page.getByRole("region", { name: "排队的消息" }).getByText(text).waitFor();
      }
      await page.getByRole("button", { name: "停止", exact: true }).click();
      await page.getByText("已手动停止").waitFor();
    },
  },
];
