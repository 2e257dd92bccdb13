/*
 * Follows one parent session and its three sub-sessions from the first message to their deletion,
 * once for each of two runtimes. The person answers the sub-session that asks, changes a task in
 * the plan and stops the sub-session still running, after which the parent can sum up. Then the
 * host is ended and started again in the same home, so everything checked from there on has
 * survived a restart. `switchChannel` serves that second half, where a message has to fail first
 * and go through later.
 */
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { askAgent, bannerOf, isRead, sessionInFront } from "./frame/agent";
import { messagesOf, send } from "./frame/chat";
import { test } from "./frame/test";

/** Resolves when the session in front has heard of it. */
async function switchChannel(page: Page, enabled: boolean): Promise<void> {
  // The function runs inside the page and cannot see variables of the test, so `enabled` is handed
  // over as an argument.
  await page.evaluate(async (isOn) => {
    const [channel] = await window.desktopAPI.listChannels();
    await window.desktopAPI.updateChannel(channel!.id, { enabled: isOn });
  }, enabled);
  // The notice is there exactly while the channel is off: switching off waits for it to appear,
  // switching on for it to go.
  await page
    .getByText("该会话绑定的渠道已停用")
    .first()
    .waitFor({ state: enabled ? "detached" : "attached" });
}

test.for(["pi", "claude"] as const)(
  "%s: of three who share the work one asks, one is stopped, one finishes, and the parent brings it together",
  async (runtime, { startAgent, startRiziro }) => {
    const { page, riziro, sessionId } = await startAgent({ runtime, permissionMode: "bypassPermissions" });
    const working = page.getByRole("region", { name: "子会话" });
    const rows = page.getByRole("list", { name: "会话", exact: true });
    await send(page, "分头写一本手册");
    // One of the three has finished by then, which leaves the one that asks and the one that runs.
    await page.getByText("仍在等待 2 个协作子会话").waitFor();
    for (const [title, state] of Object.entries({
      写开户指南: "等待你处理",
      核对全部费率: "正在运行",
      整理常见问题: "已完成",
    })) {
      await rows.locator("[data-row]").filter({ hasText: title }).getByRole("img", { name: state }).waitFor();
    }

    // Each has a tab of its own, behind the one that is being read.
    const tabs = () => page.getByRole("tab").allInnerTexts();
    // `arrayContaining` leaves open the order and which other tabs there are.
    await expect.poll(tabs).toEqual(expect.arrayContaining(["写开户指南", "核对全部费率"]));
    expect(await sessionInFront(page)).toBe(sessionId);

    await working.getByText("写开户指南").click();
    await bannerOf(page).getByText("清单", { exact: true }).click();
    await bannerOf(page).getByRole("button", { name: "提交" }).click();
    await page.getByText("子会话已完成").waitFor();
    await page.getByRole("button", { name: "返回来源会话" }).click();
    await expect.poll(() => sessionInFront(page)).toBe(sessionId);

    // The plan shows who does what, and takes a word about each task.
    await page.getByRole("button", { name: /^任务图/ }).click();
    const graph = page.getByRole("dialog");
    const statusOf = (subject: string) =>
      graph.locator("[data-task-status]").filter({ hasText: subject }).getAttribute("data-task-status");
    // The answered one is done and the second still runs, so the task that joins their results has
    // not begun.
    await expect
      .poll(() => Promise.all(["写开户指南", "核对全部费率", "合成一份手册"].map(statusOf)))
      .toEqual(["completed", "in_progress", "pending"]);
    await graph.getByRole("button", { name: "合成一份手册" }).click();
    // Cancelled and then restored, the task ends as pending again. Left cancelled, it would not be
    // there for the parent to finish.
    for (const [deed, status] of [
      ["取消任务", "cancelled"],
      ["恢复任务", "pending"],
    ] as const) {
      await graph.getByRole("button", { name: deed }).click();
      await expect.poll(() => statusOf("合成一份手册")).toBe(status);
      // The next button stands in the same place, and is pressed by who has seen it.
      await isRead(page);
    }
    await graph.getByRole("button", { name: "关闭", exact: true }).last().click();
    await page.keyboard.press("Escape");
    // This was the last one the parent waited for, so its closing message can follow.
    await working.getByRole("button", { name: "停止「核对全部费率」" }).click();
    await messagesOf(page, "assistant").last().getByText("手册合成好了").waitFor();
    // Not in the order of ending: the interrupted one ended last and yet stands second.
    expect(await page.getByText("子会话返回 · ").allInnerTexts()).toEqual([
      "子会话返回 · 已完成",
      "子会话返回 · 已中断",
      "子会话返回 · 已完成",
    ]);

    await riziro.end();
    const after = await (await startRiziro({ home: riziro.home })).mainWindow();
    await after.getByRole("button", { name: "展开 3 个子会话" }).click();
    await after.getByRole("img", { name: "已中断" }).waitFor();
    await after.getByRole("button", { name: /^任务图/ }).click();
    await after.getByRole("dialog").getByRole("button", { name: "核对全部费率" }).click();
    const feedback = after.getByRole("textbox", { name: "回复：核对全部费率" });
    // What could not be sent stays where it was written.
    await switchChannel(after, false);
    await feedback.fill("不用核对了");
    await feedback.press("Enter");
    await after.getByRole("dialog").getByText("请重新选择模型").waitFor();
    expect(await feedback.inputValue()).toBe("不用核对了");
    await switchChannel(after, true);
    // The text is not typed again. That Enter alone now sends it shows that the failed attempt
    // left it whole, and the field goes away once it is sent.
    await feedback.press("Enter");
    await feedback.waitFor({ state: "detached" });
    await messagesOf(after, "user").getByText("（关于任务「核对全部费率」）").waitFor();
    await after.keyboard.press("Escape");
    await askAgent(after, "你好");

    // `nth` counts from zero, so this is the second row.
    await after
      .getByRole("list", { name: "会话", exact: true })
      .locator("[data-row-id]")
      .nth(1)
      .click({ button: "right" });
    await after.getByRole("menuitem", { name: "删除会话" }).click();
    await after.getByText("并将同时永久删除 3 个协作子会话。").waitFor();
    await after.getByRole("button", { name: "删除", exact: true }).click();
    // Zero rows means that the sub-sessions went together with their parent, as the dialog
    // announced.
    await expect.poll(() => after.locator("[data-list=all] [data-riziro-navigation-item=session]").count()).toBe(0);
  },
);
