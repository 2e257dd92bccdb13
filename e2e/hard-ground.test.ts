/** Machines that are full, managed or shared. Most of this needs root on Linux to be arranged. */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, statfsSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { findBrowser } from "@riziro/desktop/chromium";
import { chromium } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { removeFolder } from "../tools/testing/remove-folder";
import { createSmallDisk } from "../tools/torture/small-disk";
import { ask, composerOf, editorOf } from "./frame/chat";
import { processesOf } from "./frame/processes";
import { isUsable } from "./frame/riziro";
import { test } from "./frame/test";
import { until } from "./frame/until";

/**
 * Binds the folder onto itself in a mount namespace of its own, so the machine stays as it is. It
 * fails without the rights, without the folder or where there is no unshare, and then the tests
 * that need it are skipped.
 */
const canMount = spawnSync("unshare", ["-m", "mount", "--bind", "/etc/chromium", "/etc/chromium"]).status === 0;

test.runIf(canMount)(
  "on a full disk notes and drafts hold the window open, and deleting makes room",
  async ({ startRiziro, startHostProcess }) => {
    const disk = createSmallDisk();
    onTestFinished(disk.remove);
    const profile = mkdtempSync(path.join(tmpdir(), "riziro-profile-"));
    onTestFinished(() => removeFolder(profile));
    // The browser's own files go to another disk through this link, so that only the data of
    // Riziro meets the full one.
    symlinkSync(profile, path.join(disk.folder, "application"));
    const environment = { RIZIRO_CONFIG_DIR: disk.folder };
    const riziro = await startRiziro({ environment });
    const page = await riziro.mainWindow();
    const { id } = await page.evaluate(() => window.desktopAPI.createConversation("大对话"));
    await page.evaluate(() => window.desktopAPI.createConversation("小对话"));
    await page.getByText("小对话").first().click();
    await editorOf(page).waitFor();
    await page.getByRole("tab", { name: "草稿纸" }).click();
    const notes = page.getByRole("textbox", { name: "草稿纸" });
    await notes.waitFor();
    mkdirSync(path.join(disk.folder, "conversations"), { recursive: true });
    // These 200,000 blanks are the room that deleting the conversation gives back further down.
    writeFileSync(path.join(disk.folder, "conversations", `${id}.jsonl`), " ".repeat(200_000));
    // A save that is under way gives back the room of the file that it replaces.
    await until("the disk stays full", () => {
      disk.fill(riziro.id, 0);
      const isSaving = readdirSync(disk.folder).some((name) => name.includes(".tmp"));
      return !isSaving && statfsSync(disk.folder).bavail === 0;
    });

    // What else is being saved gives back some room, which the notes would take.
    const filling = setInterval(() => disk.fill(riziro.id, 0), 20);
    onTestFinished(() => clearInterval(filling));
    await notes.fill("不能丢的想法");
    await page.getByRole("tab", { name: "小对话" }).click();
    await composerOf(page).pressSequentially("还没发的话");
    await page.getByText("没有发送的文字暂时没能保存").waitFor();
    // Without this option the page would close without running its beforeunload handlers, and
    // nothing could hold it open.
    await page.close({ runBeforeUnload: true });
    await page.getByText("草稿纸没能保存，窗口没有关闭").waitFor();
    await page.getByText("没有发送的文字没能保存，窗口没有关闭").waitFor();
    // Has to stop before the deletion, or it would take the room that becomes free.
    clearInterval(filling);
    await page.evaluate((id) => window.desktopAPI.deleteConversation(id), id);
    expect(await riziro.stop()).toBe(0);
    // The process has ended, so what is read here was really saved, not just kept in memory.
    expect(readFileSync(path.join(disk.folder, "scratch-pad.md"), "utf8")).toBe("不能丢的想法");
    const drafts = path.join(disk.folder, "drafts/chat");
    const texts = readdirSync(drafts).map((name) => readFileSync(path.join(drafts, name), "utf8"));
    expect(texts.join("\n")).toContain("还没发的话");

    disk.fill(riziro.id, 0);
    // The disk is full again and nothing is running on it, so this start has to fail and tell the
    // person without a window of its own. Which program shows the message depends on the machine,
    // so any of three counts.
    const refused = startHostProcess({ environment });
    await refused.logged("无法使用数据文件夹：磁盘空间不足");
    await expect
      .poll(() => processesOf(refused.home).some(({ command }) => /data:text|zenity|kdialog/.test(command)))
      .toBe(true);
  },
);

/** A browser that alone sees these policies. */
function managedBrowser(policies: object): Record<string, string> {
  const folder = mkdtempSync(path.join(tmpdir(), "riziro-policy-"));
  onTestFinished(() => removeFolder(folder));
  mkdirSync(path.join(folder, "policies/managed"), { recursive: true });
  writeFileSync(path.join(folder, "policies/managed/all.json"), JSON.stringify(policies));
  const { path: browser } = findBrowser() as { path: string };
  // The mount is seen only by this browser and its children. The single dash takes the place of
  // $0, so that "$@" passes on every argument, and && keeps the browser from starting without its
  // policies.
  const script = `#!/bin/sh\nexec unshare -m sh -c 'mount --bind ${folder} /etc/chromium && exec ${browser} "$@"' - "$@"\n`;
  writeFileSync(path.join(folder, "browser"), script, { mode: 0o755 });
  return { RIZIRO_BROWSER: path.join(folder, "browser") };
}

test.runIf(canMount)("under a policy that forbids our proxy Riziro works", async ({ startHostProcess }) => {
  const host = startHostProcess({ environment: managedBrowser({ ProxySettings: { ProxyMode: "direct" } }) });
  await host.logged("window.page-ready");
  // The browser was started twice, and the port of the first one can still stand there.
  const browser = await until("its browser answers", () => {
    const [port] = readFileSync(path.join(host.root, "application/browser/DevToolsActivePort"), "utf8").split("\n");
    return chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true }).catch(() => undefined);
  });
  const page = await until("its window is there", () => browser.contexts()[0]?.pages()[0]);
  await expect.poll(() => isUsable(page)).toBe(true);
  // One save and one load show that the window reaches the host and gets answers back.
  expect(
    await page.evaluate(async () => window.desktopAPI.saveScratchPadSync("想法") && window.desktopAPI.loadScratchPad()),
  ).toBe("想法");
});

test.runIf(canMount)(
  "under one that sends everything elsewhere it stops, and nothing secret went there",
  async ({ startHostProcess }) => {
    const heard: string[] = [];
    // This plays the proxy: it keeps the headers of each request and answers with nothing.
    const { host: ProxyServer, close } = await startLoopbackServer((request, response) => {
      heard.push(JSON.stringify(request.headers));
      response.end();
    });
    onTestFinished(close);
    const host = startHostProcess({
      environment: managedBrowser({
        ProxySettings: { ProxyMode: "fixed_servers", ProxyServer, ProxyBypassList: "<-loopback>" },
      }),
    });
    await host.logged("浏览器的管理策略不让它连接本机的 Riziro");
    // Shows that the proxy was really asked. Without it the next check would also pass if nothing
    // had arrived. Node gives header names in lower case, so "cookie" is the spelling to look for.
    expect(heard.join()).toContain("app.localhost");
    expect(heard.join()).not.toContain("cookie");
  },
);

test.runIf(canMount)("under one that forbids what windows are made with it says so", async ({ startHostProcess }) => {
  const host = startHostProcess({ environment: managedBrowser({ RemoteDebuggingAllowed: false }) });
  await host.logged("Riziro 无法启动：这个浏览器");
  // The log has to name the policy too, so that whoever manages the machine knows which one to
  // change.
  expect(host.log()).toContain("RemoteDebuggingAllowed");
});

test.skipIf(process.platform === "win32")(
  "no signal opens the host's debugger, and a typo among the tools is told",
  async ({ startChat }) => {
    const { page, riziro } = await startChat();
    // Node opens its inspector on this signal unless a program prevents it.
    process.kill(riziro.id, "SIGUSR1");
    // The file is written only once the watcher runs, or the change could go unnoticed.
    await riziro.logged("[Chat 工具监听] 已启动");
    writeFileSync(path.join(riziro.root, "chat-tools.json"), '{ "customTools": [,] }');
    await page.getByText(/工具配置文件.*有误/).waitFor();
    // A whole answer after the signal and the broken file shows that the host still works, and
    // gives a debugger's message time to reach the log.
    await ask(page, "你好");
    expect(riziro.log()).not.toMatch(/Debugger|inspector|回复失败/);
  },
);
