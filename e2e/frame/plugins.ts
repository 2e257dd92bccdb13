import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { projectFolder } from "../../tools/setup/project.mjs";
import type { Picker } from "./picker";
import { copyFolder } from "../../tools/testing/copy-folder";
import { removeFolder } from "../../tools/testing/remove-folder";
import { openSettings } from "./settings-dialog";

/** What authors begin with, and tests install. */
export const pluginSamples = path.join(projectFolder, "docs/plugins");

/** As a person does it, who allows all that it asks for. */
export async function installPlugin(
  page: Page,
  picker: Picker,
  { folder, name }: { folder: string; name: string },
): Promise<void> {
  await page.evaluate(() => window.desktopAPI.updateSettings({ developerModeEnabled: true }));
  await openSettings(page, "插件");
  picker.answerNext(folder, "允许");
  // A notice of before may lie over it.
  await page.getByRole("button", { name: "从文件夹安装…" }).press("Enter");
  const card = page.getByRole("article", { name });
  await card.getByRole("button", { name: "查看并授权能力" }).and(page.locator(":enabled")).waitFor();
  picker.answerNext(); // A plugin that wants little is not asked about: the next question is another one.
  await page.keyboard.press("Escape");
  await card.waitFor({ state: "detached" });
}

/** So many plugins, each with a name of its own. */
export async function installPluginCopies(page: Page, picker: Picker, count: number): Promise<void> {
  const samples = ["excerpts", "workdays", "model-hours"];
  const folders = mkdtempSync(path.join(tmpdir(), "riziro-plugins-"));
  for (let number = 0; number < count; number++) {
    const sample = samples[number % samples.length]!;
    const folder = mkdtempSync(path.join(folders, sample));
    const name = path.basename(folder);
    copyFolder(path.join(pluginSamples, sample), folder);
    const manifest = path.join(folder, "plugin.json");
    const fields = JSON.parse(readFileSync(manifest, "utf8")) as object;
    writeFileSync(manifest, JSON.stringify({ ...fields, name, id: `com.example.${name.toLowerCase()}` }));
    await installPlugin(page, picker, { folder, name });
  }
  await removeFolder(folders);
}
