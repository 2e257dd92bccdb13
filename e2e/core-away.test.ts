import { expect } from "vitest";
import { composerOf } from "./frame/chat";
import { test } from "./frame/test";

test("a Core that goes away says so, loses no word, and comes back also at the next start", async ({
  startAgent,
  startRiziro,
  onTestFinished,
}) => {
  const { riziro, page, core } = await startAgent({ onCore: true });
  onTestFinished(() => core!.end());
  await composerOf(page).waitFor();
  await page.getByRole("button", { name: "当前内核：工作室" }).click();
  await page.getByRole("group", { name: "切换 Core" }).getByText("工作室").waitFor();
  await page.getByRole("group", { name: "切换 Core" }).getByRole("button", { name: "设置内核" }).click();
  await page.getByRole("button", { name: "测试" }).click();
  await page.getByText("可以连接").waitFor();
  await page.getByRole("button", { name: "重命名" }).click();
  await page.getByRole("textbox", { name: "名称" }).fill("楼上的工作室");
  await page.getByRole("button", { name: "保存" }).click();
  await page.getByRole("heading", { name: "楼上的工作室" }).waitFor();
  await page.keyboard.press("Escape");

  await composerOf(page).fill("还没有发送的话");
  await core!.kill();
  await page.getByText("连不上「楼上的工作室」").waitFor();
  await core!.startAgain();
  await page.getByText("连不上「楼上的工作室」").waitFor({ state: "detached" });
  expect(await composerOf(page).innerText()).toContain("还没有发送的话");

  await riziro.stop();
  await core!.kill();
  const next = await startRiziro({ home: riziro.home, environment: core!.environment });
  const nextPage = await next.mainWindow();
  await nextPage.getByText("连不上「楼上的工作室」").waitFor();
  await core!.startAgain();
  await nextPage.getByText("连不上「楼上的工作室」").waitFor({ state: "detached" });
  await composerOf(nextPage).getByText("还没有发送的话").waitFor();
});
