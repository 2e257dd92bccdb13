/*
 * Follows one preset from being built by hand to being loosened by the agent, with a file on disk
 * as the witness. The same `touch ran` call is played before and after the change, and the file
 * may exist only after the second time. The steps build on each other: the preset saved in the
 * dialog takes the place of 标准, and its id is the one that the agent's proposal names later.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import { askAgent, bash, reply, turnHasEnded } from "./frame/agent";
import { test } from "./frame/test";

test("a preset is made, put in the place of one in use, and changed by an agent only after 确认", async ({
  startAgent,
}) => {
  const { page, provider, cwd } = await startAgent();
  await askAgent(page, "你先看看");

  await page.getByRole("button", { name: /^Agent 技能/ }).click();
  await page.getByRole("tab", { name: /^预设/ }).click();
  // What a preset that comes along leaves out can be seen.
  await page.getByRole("button", { name: "代码", exact: true }).click();
  await page.getByRole("tab", { name: "工具", exact: true }).click();
  await page.getByRole("button", { name: "单工具裁剪（已禁 2 / 3）" }).click();
  await page.getByRole("button", { name: "制作皮肤" }).waitFor();
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "新建预设" }).click();
  await page.getByLabel("名称").fill("只读审查");
  const chooseBase = async (name: RegExp) => {
    await page.getByRole("tab", { name: "说明", exact: true }).click();
    await page.getByRole("combobox", { name: "继承自" }).click();
    await page.getByRole("option", { name }).click();
    await page.getByRole("tab", { name: "工具", exact: true }).click();
  };
  await chooseBase(/^代码/);
  // The same draft changes its base twice, so the switch has to follow: locked under 代码, free and
  // on under 独立预设.
  expect(await page.getByRole("switch", { name: "浏览器" }).isDisabled()).toBe(true);
  await chooseBase(/^独立预设/);
  expect(await page.getByRole("switch", { name: "浏览器" }).isChecked()).toBe(true);
  await page.getByRole("switch", { name: "执行命令" }).click();
  // Who leaves too early is asked, and can still save.
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "保存并继续" }).click();

  await page.getByRole("switch", { name: "在当前工作区启用标准" }).click();
  await page.getByRole("combobox", { name: "替代预设" }).click();
  await page.getByRole("option", { name: "只读审查" }).click();
  await page.getByRole("button", { name: "改绑并停用" }).click();
  await page.getByText("已改绑，并停用预设：标准").waitFor();
  await page.getByRole("button", { name: "返回当前 Agent 会话" }).click();
  await page.getByRole("button", { name: "预设：只读审查" }).waitFor();

  const command = reply(bash("touch ran"));
  provider.play(command, reply({ say: "没有命令工具。" }));
  await askAgent(page, "运行命令");
  // The scripted provider asks for the command whatever the preset says, so a missing file shows
  // that the call itself was stopped.
  expect(existsSync(path.join(cwd, "ran"))).toBe(false);

  // Takes the preset made above to be the last in the list, so no other may be added before this.
  const { id } = (await page.evaluate(() => window.desktopAPI.listAgentPresets("default"))).at(-1)!;
  const call = (name: string, input: object) => reply({ call: `mcp__agent-presets__preset_${name}`, with: input });
  // An empty list lifts the ban on the command tool, which the question below has to name.
  const proposal = { targetId: id, targetScope: "workspace", updates: { disabledTools: [] } };
  provider.play(call("propose_update", proposal), reply({ say: "请确认。" }));
  await askAgent(page, "修改当前预设，放开命令：请更新这个预设");
  await page.getByText("这会扩大 Agent 的权限：工具“执行命令”").waitFor();

  // Queued before the click, because the confirmation sets off the agent's next turn.
  provider.play(call("commit_change", {}), reply({ say: "改好了。" }));
  await page.getByRole("button", { name: "确认", exact: true }).click();
  await page.getByText("改好了。").waitFor();
  await turnHasEnded(page);
  provider.play(command, reply({ say: "完成。" }));
  await askAgent(page, "再运行命令");
  expect(existsSync(path.join(cwd, "ran"))).toBe(true);
});
