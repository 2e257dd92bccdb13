/*
 * Walks a newcomer through the welcome pages and the tour by keyboard and mouse, then starts the
 * application again in the same home folder. What the first run saved has to be enough for the
 * second to leave the welcome out.
 */
import { expect } from "vitest";
import { savedSettings } from "./frame/settings";
import { test } from "./frame/test";

test("a newcomer is welcomed once, led through the window, and finds a first conversation", async ({ startRiziro }) => {
  const first = await startRiziro({ isNewcomer: true });
  let page = await first.mainWindow();
  await page.getByRole("button", { name: "看看能做什么" }).focus();
  // Held a moment too long.
  for (let repeat = 0; repeat < 8; repeat++) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  // Several downs without an up are one press and its repeats. Only the press may count, so the
  // first page must still be in front.
  await page.getByRole("heading", { name: "说清目标，它把事做完" }).waitFor();
  await page.keyboard.press("ArrowRight");
  await page.getByRole("heading", { name: "不需要工作区的轻问答" }).waitFor();
  await page.getByRole("button", { name: "上一页" }).press("Enter");
  await page.getByRole("heading", { name: "说清目标，它把事做完" }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "从我的其他设备迁移" }).click();
  await page.getByRole("dialog", { name: "导入数据" }).getByRole("button", { name: "关闭" }).click();
  await page.getByRole("button", { name: "先空着" }).click();

  await page.getByText("你好，欢迎使用 Riziro。").waitFor();
  const tour = page.getByRole("dialog");
  const titles: string[] = [];
  // Collects the headings until a step has no button for the next one.
  for (;;) {
    titles.push(await tour.getByRole("heading").innerText());
    const next = tour.getByRole("button", { name: "下一步" });
    if ((await next.count()) === 0) break;
    // Enter goes to whatever has the focus, so the button must have it first.
    await next.and(page.locator(":focus")).waitFor();
    await page.keyboard.press("Enter");
    // Without this wait the next round could read the old heading a second time.
    await expect.poll(() => tour.getByRole("heading").innerText()).not.toBe(titles.at(-1));
  }
  expect(titles).toEqual(["Agent 和 Chat", "一件事一个会话", "把事情交代清楚", "设置", "从别的程序回来", "就这些"]);
  // Who has not said yes there keeps the keys of all programs.
  await first.logged("跳过注册: show-main-window 未启用");
  await page.keyboard.press("Enter");
  await expect.poll(() => savedSettings(first)).toMatchObject({ onboardingCompleted: true, coachTourVersion: 1 });
  await first.stop();

  // Called a newcomer once more, so only the saved settings can make the difference.
  const second = await startRiziro({ home: first.home, isNewcomer: true });
  page = await second.mainWindow();
  await page.getByText("你好，欢迎使用 Riziro。").waitFor();
  // Counted after the greeting is there, as a window that is still empty would pass too.
  expect(await page.getByRole("button", { name: "看看能做什么" }).count()).toBe(0);
});
