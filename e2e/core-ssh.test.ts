/*
 * Brings a Core to an SSH host through the environment settings, goes back to this computer, and
 * opens the host a second time. The pid in the host's own descriptor file is noted after the first
 * opening and compared after the second, which tells a Core that was found again from one that was
 * started anew. The whole test is left out where no SSH server is available.
 */
import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect } from "vitest";
import { writeArtifacts } from "../tools/core/start";
import { hasSshServer, startSshHost } from "../tools/ssh-host";
import { provideKeychain } from "../tools/testing/keychain";
import { removeFolder } from "../tools/testing/remove-folder";
import { createPicker } from "./frame/picker";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

test.runIf(hasSshServer())(
  "a Core is brought to a host that has none, and found there again",
  async ({ startRiziro, onTestFinished }) => {
    const folder = mkdtempSync(path.join(tmpdir(), "riziro-ssh-"));
    const picker = createPicker();
    const host = await startSshHost(folder, picker.environment.PATH);
    // A function and not a value, since the file comes into being only when the Core has been
    // brought to the host.
    const descriptor = () =>
      JSON.parse(readFileSync(path.join(host.home, ".riziro/core-connection.json"), "utf8")) as { pid: number };
    // The pid is read first, while the host's files are still there; the folder is removed last.
    onTestFinished(async () => {
      process.kill(descriptor().pid, "SIGKILL");
      await host.close();
      picker.end();
      await removeFolder(folder);
    });
    await writeArtifacts(path.join(folder, "artifacts"));
    const riziro = await startRiziro({
      environment: {
        PATH: provideKeychain(path.join(folder, "keychain"), host.path),
        RIZIRO_CORE_PROGRAM: path.join(folder, "artifacts"),
      },
    });
    const page = await riziro.mainWindow();

    await openSettings(page, "环境");
    await page.getByRole("button", { name: "新建环境" }).click();
    await page.getByRole("textbox", { name: "名称" }).fill("构建机");
    await page.getByRole("combobox", { name: "类型" }).click();
    await page.getByRole("option", { name: "SSH 主机" }).click();
    await page.getByRole("textbox", { name: "SSH 主机" }).fill(host.name);
    await page.getByRole("button", { name: "创建环境" }).click();
    // A locator looks anew at each use, so the same row also serves after the settings were closed
    // and opened again.
    const row = page.locator("[data-setting]", { hasText: "构建机" });
    // The key of the host is shown first; the person trusts it.
    picker.answerNext("信任并继续");
    await row.getByRole("button", { name: "打开" }).click();
    await page.getByText("已打开环境：构建机").waitFor();
    await row.getByText("当前").waitFor();
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "当前内核：构建机" }).waitFor();
    const { pid } = descriptor();

    await openSettings(page, "环境");
    await page.locator("[data-setting]", { hasText: "这台电脑" }).getByRole("button", { name: "打开" }).click();
    await page.getByText("已打开环境：这台电脑").waitFor();
    await row.getByRole("button", { name: "打开" }).click();
    // The notice of the first opening may still be on the page. Without last() two matches would
    // make the wait fail.
    await page.getByText("已打开环境：构建机").last().waitFor();
    expect(descriptor().pid).toBe(pid);
  },
);
