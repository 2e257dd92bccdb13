/*
 * Looks after what a Core keeps from a desktop window: model channels, scheduled tasks with their
 * copy in the project, and the planning window. It is one long path in which later steps use what
 * earlier ones made; the task that is run, for instance, is the one restored beside a foreign one
 * and opened from the second window. Screens are checked against the files on disk and the stored
 * list.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import { reply } from "./frame/agent";
import { messagesOf } from "./frame/chat";
import { reachWithPointer } from "./frame/riziro";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";
import { until } from "./frame/until";

test("what a Core keeps is looked after from here: its channels, its plans in a window of their own, its copies in projects", async ({
  startAgent,
}) => {
  const { page, provider, core, riziro, cwd } = await startAgent({ onCore: true, project: true });
  const stored = () => page.evaluate(() => window.desktopAPI.listAutomations());

  await openSettings(page, "模型渠道");
  // Nobody has clicked in this toolbar yet, so the pressed state shows that the settings open on
  // the Core's channels while the window works with that Core.
  await page
    .getByRole("toolbar", { name: "谁的渠道" })
    .getByRole("button", { name: "工作室", pressed: true })
    .waitFor();
  await page.getByText("anthropic-compatible", { exact: true }).click();
  await page.getByRole("textbox", { name: "供应商名称" }).fill("那边的渠道");
  await page.getByRole("textbox", { name: "供应商名称" }).press("Enter");
  await page.getByText("已保存", { exact: true }).waitFor();
  await page.getByRole("button", { name: "测试连接" }).click();
  await page.getByText("生成测试成功").waitFor();
  // Reading both files directly shows on which side the channel was written, which the screen
  // alone could not prove.
  const channelsIn = (root: string) => readFileSync(path.join(root, "channels.json"), "utf8");
  expect(channelsIn(core!.root)).toContain("那边的渠道");
  expect(channelsIn(riziro.root)).not.toContain("那边的渠道");
  await page.getByRole("toolbar", { name: "谁的渠道" }).getByRole("button", { name: "这台电脑" }).click();
  await page.getByText("anthropic-compatible", { exact: true }).waitFor();
  await page.getByRole("button", { name: "关闭设置" }).click();

  await page.getByRole("button", { name: /^定时任务，/ }).click();
  await page.getByRole("button", { name: "新建定时任务" }).first().click();
  await page.getByRole("textbox", { name: "任务描述" }).click();
  await page.keyboard.type("数一数文件");
  await page.getByText("已保存").waitFor();
  // The answer is queued before the run starts, so the task's agent finds it when it asks.
  provider.play(reply({ say: "一共 42 个。" }));
  await page.getByRole("button", { name: "立即运行" }).click();
  await page.getByRole("button", { name: "查看会话" }).waitFor();
  await page.getByRole("button", { name: "定时任务", exact: true }).first().click();

  // Its end is stored, too, and the copy written for the last time.
  await expect.poll(stored).toMatchObject([{ runHistory: [{ status: "success" }] }]);
  const copy = path.join(cwd, ".riziro/automations.json");
  const { automations } = JSON.parse(readFileSync(copy, "utf8")) as { automations: { updatedAt: number }[] };
  // The added entry copies the first task but has its own id and name. The restore thus meets one
  // task the Core already has and one it does not: two in the copy, and two stored afterwards, not
  // three.
  const another = { ...automations[0]!, id: "from-another-computer", name: "别处的任务" };
  writeFileSync(copy, JSON.stringify({ version: 1, automations: [...automations, another] }));
  await page.getByRole("button", { name: "项目副本与通知队列" }).click();
  await page.getByText("待同步").waitFor();
  await page.getByText("通知队列（0）").waitFor();
  await page.getByRole("button", { name: "检查项目副本" }).click();
  await page.getByText("包含 2 个任务").waitFor();
  await page.getByRole("button", { name: "从项目副本恢复" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "从项目副本恢复" }).click();
  await page.getByRole("list", { name: "已暂停" }).getByText("别处的任务").waitFor();
  // The known task stays active, while the one from elsewhere arrives paused, so a restore does
  // not start running foreign plans.
  expect((await stored()).map(({ name, active }) => [name, active])).toEqual([
    ["定时任务 1", true],
    ["别处的任务", false],
  ]);

  await page.getByRole("button", { name: "在独立窗口打开" }).click();
  // The window opens some time after the click, so the list of windows is asked again until one
  // other than the main window appears.
  const plans = await until("the planning window is there", () => riziro.windows().find((each) => each !== page));
  await plans.getByRole("button", { name: "定时任务", exact: true }).waitFor();
  await reachWithPointer(plans);
  await plans.getByRole("button", { name: "定时任务", exact: true }).click();
  await plans.getByRole("button", { name: "定时任务 1", exact: true }).click();
  // The click happens in the planning window, but the session has to open in the main one, where
  // the answer of the earlier run is looked for.
  await plans.getByRole("button", { name: "查看会话" }).click();
  await messagesOf(page, "assistant").getByText("一共 42 个。").waitFor();

  await plans.evaluate(() => window.desktopAPI.createTodo({ title: "写周报" }));
  await plans.getByRole("button", { name: "Todo", exact: true }).click();
  await plans.getByText("写周报").click();
  // The main window has gone home meanwhile, and comes back for it.
  await page.evaluate(() => window.desktopAPI.selectCoreTarget("local"));
  provider.play(reply({ say: "周报写好了。" }));
  await plans.getByRole("button", { name: "交给 Agent" }).click();
  await messagesOf(page, "assistant").getByText("周报写好了。").waitFor();
});
