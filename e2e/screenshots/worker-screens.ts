/*
 * Describes four pictures of an agent that hands work to child sessions. They all start with
 * share, which sends the message and waits until the story has come to a standstill; the other
 * three then go on from there to a child, the combined result or the task graph.
 */
import type { Page } from "playwright-core";
import { send } from "../frame/chat";
import type { Screen } from "./screen";

/**
 * Kept constant by "as const", so that the mode has its literal type and not just string.
 */
const agent = { permissionMode: "bypassPermissions" } as const;
const strip = (page: Page) => page.getByRole("region", { name: "子会话" });

/** The demo's story, up to where one child asks and another is done. */
async function share(page: Page): Promise<void> {
  await send(page, "分头写一本手册");
  // Both texts are needed: the first shows that two children are still awaited, the second that
  // one of them has put its question. Going on earlier would give a picture that depends on
  // timing.
  await page.getByText("仍在等待 2 个协作子会话").waitFor();
  await page.getByText("这要由你来定").waitFor();
}

export const workerScreens: Screen[] = [
  { name: "workers", agent, show: share },
  {
    name: "worker",
    agent,
    async show(page) {
      await share(page);
      // Limited to the strip, because the title of a child may also stand in the conversation.
      await strip(page).getByText("写开户指南").click();
      await page.locator("[data-request-banner]").waitFor();
    },
  },
  {
    name: "worker-returns",
    agent,
    async show(page) {
      await share(page);
      await strip(page).getByRole("button", { name: "全部停止" }).click();
      await page.getByText("手册合成好了").waitFor();
      // Three children, though only two were awaited above, because the one already done is
      // counted too.
      await page.getByRole("button", { name: "展开 3 个子会话" }).click();
    },
  },
  {
    name: "task-graph",
    agent,
    async show(page) {
      await share(page);
      await page.getByRole("button", { name: /^任务图/ }).click();
      await page.getByRole("dialog").getByRole("button", { name: "核对全部费率" }).click();
      // The box carries the name of the task, so the wait also checks that the right one was
      // opened.
      await page.getByRole("textbox", { name: "回复：核对全部费率" }).waitFor();
    },
  },
];
