/*
 * Checks how the app starts and ends: the window returns as it was left, a second start yields to
 * the first, and the npm scripts finish in order. Several tests start again on the home of an
 * earlier run, since that is where the kept state lies. They wait for the state to be saved or the
 * process to end before they go on.
 */
import { expect } from "vitest";
import { processesOf } from "./frame/processes";
import { savedSettings } from "./frame/settings";
import { chooseTheme } from "./frame/settings-dialog";
import { test } from "./frame/test";
import { windowPlaceOf, placeWindow } from "./frame/window";

test("opens a usable window, and comes back as its user left it", async ({ startRiziro }) => {
  const first = await startRiziro();
  const page = await first.mainWindow();
  expect(await page.title()).toBe("Riziro");

  await chooseTheme(page, "深色");
  await expect.poll(() => page.evaluate(() => document.documentElement.className)).toContain("dark");
  await placeWindow(page, { left: 90, top: 70, width: 1010, height: 720 });
  // The size must have reached the settings file before the app is stopped.
  await expect.poll(() => savedSettings(first).mainWindowState).toMatchObject({ width: 1010, height: 720 });
  // The place is read back from the window, as the system may not grant exactly what was asked
  // for.
  const place = await windowPlaceOf(page);
  expect(await first.stop()).toBe(0);

  const second = await startRiziro({ home: first.home });
  const returned = await second.mainWindow();
  await expect.poll(() => windowPlaceOf(returned)).toEqual(place);
  await expect.poll(() => returned.evaluate(() => document.documentElement.className)).toContain("dark");
});

test("a window that was only moved comes back at its new place", async ({ startRiziro }) => {
  let riziro = await startRiziro();
  let page = await riziro.mainWindow();
  const { width, height } = await windowPlaceOf(page);
  // Both functions read `page` and `riziro` when they are called. The loop replaces these
  // variables, so the second ending acts on the second app.
  const endings = {
    closed: () => page.close({ runBeforeUnload: true }),
    quit: () => riziro.stop(),
  };
  for (const [index, end] of Object.values(endings).entries()) {
    // The left edge is 40 in the first round and 70 in the second, so a place left over from the
    // round before does not pass.
    const place = { left: 40 + index * 30, top: 50, width, height };
    await placeWindow(page, { left: place.left, top: place.top });
    await end();
    // A start on a home still in use would only bring the old window forward and end.
    await riziro.exit;
    riziro = await startRiziro({ home: riziro.home });
    page = await riziro.mainWindow();
    await expect.poll(() => windowPlaceOf(page)).toMatchObject(place);
  }
});

test("a second start brings the window forward that there is, and ends", async ({ startRiziro, startHostProcess }) => {
  const running = await startRiziro();
  const page = await running.mainWindow();
  await placeWindow(page, { windowState: "minimized" });
  await expect.poll(() => windowPlaceOf(page)).toMatchObject({ windowState: "minimized" });

  const second = startHostProcess({ home: running.home });
  expect(await second.exit).toEqual({ code: 0, signal: null });
  await expect.poll(() => windowPlaceOf(page)).toMatchObject({ windowState: "normal" });
  // The same page object and no other: the second start opened no window in the running app.
  expect(running.windows()).toEqual([page]);
});

test("Ctrl+C ends `npm start` in order, once, and leaves no process", async ({ startRiziro }) => {
  const riziro = await startRiziro({ npm: "start" });
  await riziro.mainWindow();
  expect(await riziro.stop()).toBe(0);
  // A log without the entry gives null here, which fails as well as two entries would.
  expect(riziro.log().match(/quit\.cleanup-start/g)).toHaveLength(1);
  await expect.poll(() => processesOf(riziro.home)).toEqual([]);
});

test("`npm run dev` runs beside `npm start`, with data of its own", async ({ startRiziro }) => {
  const start = await startRiziro();
  const dev = await startRiziro({ home: start.home, npm: "dev" });
  // Both windows are up at the same time before either app is stopped.
  for (const riziro of [start, dev]) await riziro.mainWindow();
  expect(dev.root).not.toBe(start.root);
  expect(await dev.stop()).toBe(0);
  expect(await start.stop()).toBe(0);
});
