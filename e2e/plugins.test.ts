import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { strToU8, zipSync } from "fflate";
import { expect, onTestFinished } from "vitest";
import { projectFolder } from "../tools/setup/project.mjs";
import { createPicker } from "./frame/picker";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

const samples = path.join(projectFolder, "docs/plugins");

/** As a Mac packs it. */
function packed(sample: string): Uint8Array {
  const folder = path.join(samples, sample);
  const files = readdirSync(folder).map((name) => [`${sample}/${name}`, readFileSync(path.join(folder, name))]);
  return zipSync({ ...Object.fromEntries(files), [`__MACOSX/${sample}/._index.html`]: strToU8("x") });
}

test("a person installs a plugin, allows it something, and its page keeps what they write", async ({ startRiziro }) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const riziro = await startRiziro({ environment: picker.environment });
  const page = await riziro.mainWindow();
  const archive = path.join(riziro.home, "excerpts.zip");
  writeFileSync(archive, packed("excerpts"));

  await page.evaluate(() => window.desktopAPI.updateSettings({ developerModeEnabled: true }));
  await openSettings(page, "插件");
  await page.getByText("还没有插件").waitFor();
  picker.answerNext(archive, "允许");
  await page.getByRole("button", { name: "从 ZIP 安装…" }).click();
  await page.getByText("读取打开它的对话 · 已授权").waitFor();
  await page.keyboard.press("Escape");

  const opener = page.getByRole("button", { name: "摘录本", exact: true }).first();
  await opener.click();
  await page.getByRole("tab", { name: "摘录本" }).waitFor();
  const excerpts = page.frameLocator("iframe[title=摘录本]");
  await excerpts.getByRole("textbox", { name: "新的摘录" }).fill("写给下一次");
  await excerpts.getByRole("button", { name: "收下" }).click();
  await excerpts.getByText("已收进摘录本").waitFor();

  // The keys of the window mean the same while a page of a plugin has the focus.
  await page.keyboard.press("ControlOrMeta+w");
  await page.getByRole("tab", { name: "摘录本" }).waitFor({ state: "detached" });
  expect(await riziro.stop()).toBe(0);

  const next = await startRiziro({ home: riziro.home });
  const later = await next.mainWindow();
  await later.getByRole("button", { name: "摘录本", exact: true }).first().click();
  await later.frameLocator("iframe[title=摘录本]").getByText("写给下一次").waitFor();
});
