import path from "node:path";
import type { Page } from "playwright-core";
import { projectFolder } from "../../tools/setup/project.mjs";
import type { createPicker } from "./picker";
import { openSettings } from "./settings-dialog";

/** What authors begin with, and tests install. */
export const pluginSamples = path.join(projectFolder, "docs/plugins");

/** As a person does it, who allows all that it asks for. */
export async function installPlugin(
  page: Page,
  picker: ReturnType<typeof createPicker>,
  { folder, name }: { folder: string; name: string },
): Promise<void> {
  await page.evaluate(() => window.desktopAPI.updateSettings({ developerModeEnabled: true }));
  await openSettings(page, "插件");
  picker.answerNext(folder, "允许");
  // A notice of before may lie over it.
  await page.getByRole("button", { name: "从文件夹安装…" }).press("Enter");
  const card = page.getByRole("article", { name });
  await card.getByRole("button", { name: "查看并授权能力" }).and(page.locator(":enabled")).waitFor();
  await page.keyboard.press("Escape");
  await card.waitFor({ state: "detached" });
}
