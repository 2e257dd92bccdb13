/*
 * Puts sample plugins to work inside conversations: one offers a tool to an agent, the other
 * decides which model answers. The plugin files are laid into the app's folders before it starts,
 * then allow enables and authorizes them. What the plugin achieved is judged mainly by the last
 * request that reached the provider.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { projectFolder } from "../tools/setup/project.mjs";
import { askAgent, bannerOf, reply } from "./frame/agent";
import { ask, lastAsked } from "./frame/chat";
import { createPicker } from "./frame/picker";
import { test } from "./frame/test";

/** The files of a sample where installed plugins lie. */
function installed(sample: string): Record<string, string> {
  const folder = path.join(projectFolder, "docs/plugins", sample);
  // Maps target paths to file contents: a file a.js of workdays comes under
  // .riziro/plugins/com.example.workdays/a.js. The sample has to be flat, since reading a
  // subfolder as a file throws.
  return Object.fromEntries(
    readdirSync(folder).map((name) => [
      `.riziro/plugins/com.example.${sample}/${name}`,
      readFileSync(path.join(folder, name), "utf8"),
    ]),
  );
}

function startPicker() {
  const picker = createPicker();
  onTestFinished(picker.end);
  return {
    environment: picker.environment,
    async allow(page: Page, sample: string): Promise<void> {
      const id = `com.example.${sample}`;
      await page.evaluate((plugin) => window.desktopAPI.setPluginEnabled(plugin, true), id);
      // The answer is queued first because authorizePlugin does not resolve until the question has
      // been answered.
      picker.answerNext("允许");
      expect(await page.evaluate((plugin) => window.desktopAPI.authorizePlugin(plugin), id)).toBe(true);
    },
  };
}

test("an agent uses the tool of a plugin, whose page runs it where nobody sees it", async ({ startAgent }) => {
  const { environment, allow } = startPicker();
  const homeFiles = installed("workdays");
  const { page, provider } = await startAgent({ environment, homeFiles, runtime: "claude", permissionMode: "auto" });
  await allow(page, "workdays");

  provider.play(reply({ say: "好" }));
  // This turn exists for its request: the tool's name contains 16 hex digits that the test cannot
  // know, so it is read from there.
  await askAgent(page, "准备工具，写一份说明");
  const [name] = /mcp__plugin-[0-9a-f]{16}__count_workdays/.exec(lastAsked(provider))!;
  const from = { from: "2026-01-05", to: "2026-01-11" };
  provider.play(reply({ call: name, with: from }), reply({ say: "五天" }));
  // Not awaited yet, because the turn waits for the permission that is given two lines below.
  // Awaiting it here would never end.
  const asked = askAgent(page, "这一周有几个工作日");
  await bannerOf(page).getByText("工作日 · 计算工作日天数").first().waitFor();
  await bannerOf(page).getByRole("button", { name: "允许", exact: true }).click();
  await asked;
  // The result is JSON inside JSON, so quotes may be escaped. Monday 5 to Sunday 11 January 2026
  // holds five working days.
  expect(lastAsked(provider)).toMatch(/workdays[\\":]+5/);
  await page.getByText("五天").waitFor();
});

test("a person lets a plugin choose the model of a conversation, and takes it back", async ({ startChat }) => {
  const { environment, allow } = startPicker();
  const { page, provider } = await startChat({ environment, files: installed("model-hours") });
  await allow(page, "model-hours");
  await page.getByRole("button", { name: "分时模型", exact: true }).first().click();
  const hours = page.frameLocator("iframe[aria-label=分时模型]");
  // The same time at both ends has to cover the whole day, as the model is expected whatever the
  // hour of the run.
  await hours.getByLabel("开始").fill("00:00");
  await hours.getByLabel("结束").fill("00:00");
  await hours.getByLabel("模型").selectOption({ index: 1 });
  await hours.getByRole("button", { name: "添加" }).click();
  await hours.getByText("00:00 到 00:00：Riziro Large").waitFor();
  await page.keyboard.press("ControlOrMeta+w");

  const selector = page.getByRole("button", { name: /^模型：/ });
  const letChoose = async (who: string) => {
    await selector.click();
    await page.getByRole("combobox", { name: "由谁选择模型" }).click();
    await page.getByRole("option", { name: who }).click();
    await page.keyboard.press("Escape");
  };
  const answered = async () => {
    provider.play({ steps: [{ say: "好" }] });
    await ask(page, "你好");
    // Taken from the request itself, so it shows the model that was really asked and not what the
    // selector displays.
    return /"model":"([\w-]+)"/.exec(lastAsked(provider))![1];
  };
  await letChoose("分时模型");
  expect(await answered()).toBe("riziro-large");
  await letChoose("手动选择");
  expect(await answered()).toBe("riziro-small");
});
