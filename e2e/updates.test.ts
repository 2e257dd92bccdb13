/*
 * Takes installations through updates that work, break off or fail to start. Each test installs a
 * release of its own and removes it when finished. The first two offer newer versions, let the
 * page fetch them and press the restart button, then go on in the window of whichever version came
 * up. `installation.choice()` tells which version is current and which one is kept to fall back
 * on. The last test fetches nothing: it lays a hand-made older version beside the installed one
 * and has a message box lead to it.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { version as ownVersion } from "../package.json";
import { installRelease } from "./frame/installed-release";
import { browserAfterRestart, windowAfterRestart } from "./frame/riziro";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";
import { until } from "./frame/until";

const newsOf = (page: Page) => page.getByTestId("update-dialog");

/** It would do so by itself, some seconds after its start. */
const look = (page: Page) => page.evaluate(() => window.desktopAPI.updater.checkForUpdates());

/**
 * Returns once the button is pressed, not when the new version runs. What comes up is found with
 * `windowAfterRestart` or `browserAfterRestart`.
 */
async function restart(page: Page): Promise<void> {
  await newsOf(page).getByText("更新已就绪").waitFor();
  await page.getByRole("button", { name: "立即重启更新" }).click();
}

const title = "a new version is fetched, read about and started; one that does not start gives way to it";
/** Four starts, and two installations. */
test(title, async ({ startRiziro }) => {
  const release = await installRelease();
  onTestFinished(release.remove);
  const { installation, server, environment } = release;
  await release.offer("7.1.0", { notes: "日程可以**拖动**了" });

  // Set before the start, because the first look happens without being asked, and it is this
  // download that has to fail.
  server.behaviour.breaksAfter = 5_000_000;
  const riziro = await startRiziro({ starter: installation.starter, environment });
  const first = await riziro.mainWindow();
  await first.evaluate(() => window.desktopAPI.saveScratchPad("写在旧版本里"));
  // It looks by itself. Had somebody else looked before that, it would try again in the middle of what follows.
  await newsOf(first).getByText("v7.1.0 没能下载").waitFor();
  await newsOf(first).getByRole("button", { name: "知道了" }).click();
  await newsOf(first).waitFor({ state: "detached" });
  await openSettings(first, "关于");
  await first.getByRole("alert").filter({ hasText: "下载更新失败" }).waitFor();
  delete server.behaviour.breaksAfter;
  await first.getByRole("button", { name: "检查更新" }).click();
  await newsOf(first).getByText("日程可以拖动了").waitFor();
  // The last request has to end in a seven-digit position: "from 5000000" would pass, "from 0"
  // would not. A download begun all over again therefore fails here.
  expect(server.requests.at(-1)).toMatch(/ from \d{7}$/);
  // Offered only now, with 7.1.0 already fetched, so that this restart leads to 7.1.0 and the look
  // after it finds 7.2.0.
  await release.offer("7.2.0", { breaks: "start" });
  await restart(first);

  const second = await windowAfterRestart(riziro);
  await look(second);
  expect(installation.choice()).toEqual({ current: "7.1.0", previous: ownVersion });
  expect(await second.evaluate(() => window.desktopAPI.loadScratchPad())).toBe("写在旧版本里");
  await second.evaluate(() => window.desktopAPI.saveScratchPad("写在新版本里"));
  // A page that holds unsaved work is not taken away without a word.
  await second.evaluate(() =>
    window.addEventListener("riziro:closing", (event) => event.preventDefault(), { once: true }),
  );
  await restart(second);
  await second.getByText("有内容还没有保存").waitFor();
  // The listener was registered with `once`, so the second attempt meets no objection.
  await restart(second);

  // It has opened a browser before it fails.
  await riziro.logged("v7.2.0 没有能够启动");
  const third = await windowAfterRestart(riziro);
  await newsOf(third).getByText("v7.2.0 启动失败").waitFor();
  await riziro.end();

  // What the system starts stays the same whichever version runs.
  const launcher = readFileSync(path.join(riziro.home, ".local/share/applications/riziro.desktop"), "utf8");
  expect(launcher).toContain(`Exec=${installation.starter} %u`);

  // One step back, and what the newer one has written can be read.
  expect(installation.choice()).toEqual({ current: "7.1.0", previous: ownVersion, left: "7.2.0" });
  // `spawnSync` waits for the starter to exit, so the step back is complete before the fourth
  // start uses the same home.
  const back = spawnSync(installation.starter, ["--previous", "--quit"], {
    env: { ...process.env, HOME: riziro.home },
  });
  expect(String(back.stdout)).toContain(`已返回 v${ownVersion}`);
  const fourth = await (await startRiziro({ starter: installation.starter, home: riziro.home })).mainWindow();
  expect(await fourth.evaluate(() => window.desktopAPI.loadScratchPad())).toBe("写在新版本里");
});

test("a new version whose page cannot show itself is not begun a second time", async ({ startRiziro }) => {
  const release = await installRelease();
  onTestFinished(release.remove);
  await release.offer("7.1.0", { breaks: "page" });
  const riziro = await startRiziro({ starter: release.installation.starter, environment: release.environment });
  const first = await riziro.mainWindow();
  await look(first);
  await restart(first);
  const browser = await browserAfterRestart(riziro);
  // While no page exists `[0]` is undefined, and `until` tries again.
  const broken = await until("a window opens", () => browser.contexts().flatMap((context) => context.pages())[0]);
  await broken.getByText("请关闭窗口后重新启动").waitFor();
  await broken.close({ runBeforeUnload: true });
  await riziro.logged("v7.1.0 没有能够启动");
  await newsOf(await windowAfterRestart(riziro))
    .getByText("v7.1.0 启动失败")
    .waitFor();
});

test("who cannot start a version is offered the one before", async ({ startHostProcess }) => {
  const release = await installRelease();
  onTestFinished(release.remove);
  const { installation } = release;
  const before = installation.folderOf("0.0.9");
  for (const folder of ["bin", "dist/main"]) mkdirSync(path.join(before, folder), { recursive: true });
  symlinkSync(process.execPath, path.join(before, "bin/node"));
  writeFileSync(path.join(before, "dist/main/index.js"), 'console.log("v0.0.9 runs")');
  // The kept version declares data format 100 and the home below is marked 99, so it can take over
  // where the installed one refuses to start.
  const kept = { version: "0.0.9", platform: "any", date: "", notes: "", dataFormat: 100, parts: [] };
  writeFileSync(path.join(before, "release.json"), JSON.stringify(kept));
  // The desktop's program for message boxes, in which somebody presses the first button.
  const zenity = path.join(installation.folder, "programs/zenity");
  mkdirSync(path.dirname(zenity));
  // `$0` is the script's own path, so the question lands in `zenity.log` beside it. The script
  // ends with status 0, which stands for the first button.
  writeFileSync(zenity, '#!/bin/sh\necho "asked: $*"> "$0.log"\n', { mode: 0o755 });
  const host = startHostProcess({
    starter: installation.starter,
    environment: { PATH: `${path.dirname(zenity)}:${process.env.PATH}`, DISPLAY: process.env.DISPLAY ?? ":0" },
    files: { ".riziro/data-format": "99" },
  });
  await host.logged("v0.0.9 runs");
  // `[^]` matches line breaks too, so the two phrases may stand on different lines, but only in
  // this order.
  expect(readFileSync(`${zenity}.log`, "utf8")).toMatch(/更新版本的 Riziro[^]*换回 v0\.0\.9/);
  expect(installation.choice()).toMatchObject({ current: "0.0.9", previous: ownVersion });
});
