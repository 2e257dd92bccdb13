/*
 * Follows an invitation from the computer that shares a Core to one that has never seen it. The
 * owner's desktop runs in the home of a Core process and produces a link; the guest's desktop,
 * with a home of its own, gets that link through a second host process and must end up on the
 * shared Core.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect } from "vitest";
import { startCoreProcess } from "../tools/core/start";
import { provideKeychain } from "../tools/testing/keychain";
import { removeFolder } from "../tools/testing/remove-folder";
import { createPicker } from "./frame/picker";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

test("a person shares the Core of their computer, and somebody else follows the link", async ({
  startRiziro,
  startHostProcess,
  onTestFinished,
}) => {
  const home = mkdtempSync(path.join(tmpdir(), "riziro-core-"));
  const picker = createPicker();
  const core = await startCoreProcess(home, { token: "t0ken", coreId: "studio", name: "工作室" });
  onTestFinished(async () => {
    await core.stop();
    picker.end();
    await removeFolder(home);
  });
  const owner = await startRiziro({ home });
  const page = await owner.mainWindow();
  await openSettings(page, "远程连接");
  await page.getByRole("button", { name: /^Core/ }).click();
  await page.getByRole("button", { name: "生成邀请" }).click();
  const link = await page.getByRole("textbox", { name: "邀请 Token" }).inputValue();
  expect(link).toMatch(/^riziro:/);
  await owner.stop();

  const environment = { PATH: provideKeychain(path.join(home, "keychain"), picker.environment.PATH) };
  const guest = await startRiziro({ environment });
  const guestPage = await guest.mainWindow();
  // Set before the link is opened, so that the answer is ready whenever the question comes.
  picker.answerNext("配对并切换");
  // Started with the guest's home while the guest's window is open. This process only has to end
  // with code 0; the change is looked for in the window that was there before.
  const opened = startHostProcess({ home: guest.home, environment, args: [link] });
  expect((await opened.exit).code).toBe(0);
  await guestPage.getByRole("button", { name: "当前内核：工作室" }).waitFor();
});
