/*
 * Sets up scenes of the data management page with a filled home, without one, and with a cleanup
 * question open. All share `showDisk`, which opens the settings page and scrolls to the session
 * records; the question scene then presses the first cleanup button.
 */
import { openSettings } from "../frame/settings-dialog";
import { usedHomeFiles } from "../frame/used-home";
import type { Screen } from "./screen";

const showDisk: Screen["show"] = async (page) => {
  await openSettings(page, "数据管理");
  await page.getByText("整理会话记录").scrollIntoViewIfNeeded();
};

export const diskScreens: Screen[] = [
  {
    name: "disk",
    agent: { homeFiles: usedHomeFiles().files, settings: { autoCleanupTempOnStart: false } },
    show: showDisk,
  },
  { name: "disk-empty", show: showDisk },
  {
    name: "disk-question",
    agent: { homeFiles: usedHomeFiles().files, settings: { autoCleanupTempOnStart: false } },
    async show(page, riziro) {
      await showDisk(page, riziro);
      await page.getByRole("button", { name: "清理…" }).first().click();
    },
  },
];
