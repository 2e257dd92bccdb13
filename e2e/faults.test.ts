/*
 * Starts the program with one fault at a time and checks how much of it goes on working. The
 * faulty program is built once for the file, and each test picks its fault through `FAULT`, which
 * `faulty-host.ts` looks up in its table. The last test needs no built-in fault: it takes the
 * ordinary program and crashes its page from outside.
 */
import { beforeAll, expect } from "vitest";
import { buildHost } from "./frame/build-host";
import { processesOf } from "./frame/processes";
import { test } from "./frame/test";

let program: string;
beforeAll(async () => {
  program = await buildHost("e2e/faulty-host.ts");
});

test("a start-up step that fails is logged, and everything else works", async ({ startRiziro }) => {
  const riziro = await startRiziro({ program, environment: { FAULT: "failing-step" } });
  const page = await riziro.mainWindow();
  await riziro.logged("failingStep 失败: Error: 没有这个服务");
  expect(await page.evaluate(() => window.desktopAPI.getSettings())).toMatchObject({ themeMode: "light" });
});

test("a start that fails says so, and still opens one window whose settings answer", async ({ startRiziro }) => {
  const riziro = await startRiziro({ program, environment: { FAULT: "failing-start" } });
  const page = await riziro.mainWindow();
  // An answer from the host shows that the window is more than an empty frame.
  expect(await page.evaluate(() => window.desktopAPI.getSettings())).toMatchObject({ themeMode: "light" });
  await riziro.logged("没有这个文件");
  expect(riziro.windows()).toHaveLength(1);
});

test("a flush that hangs does not keep the application from quitting", async ({ startRiziro }) => {
  const riziro = await startRiziro({ program, environment: { FAULT: "hanging-flush" } });
  await riziro.mainWindow();
  expect(await riziro.stop()).toBe(0);
  expect(riziro.log()).toContain("flush 未完成 (timeout)");
  // Processes may need a moment to disappear after the exit, hence the poll.
  await expect.poll(() => processesOf(riziro.home)).toEqual([]);
});

test("a page whose process dies comes back by itself", async ({ startRiziro }) => {
  const riziro = await startRiziro();
  const page = await riziro.mainWindow();
  const session = await page.context().newCDPSession(page);
  session.send("Page.crash").catch(() => {}); // Nobody is left to answer.
  // The order matters: ready, gone, ready again. The `s` flag lets the dots run across the lines
  // of the log.
  await expect.poll(() => riziro.log()).toMatch(/window\.page-ready.*process-gone.*window\.page-ready/s);
});
