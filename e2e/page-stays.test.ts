/*
 * Checks what lasts when a page closes, loads again or is tempted to leave: settings saved at the
 * last moment, the maximized window, and the page itself. Listeners and elements are planted in
 * the real page by page.evaluate, before the close, reload or drop that they wait for. The outcome
 * is then read from the saved settings, the window's state or the planted element.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { savedSettings } from "./frame/settings";
import { test } from "./frame/test";
import { windowPlaceOf, placeWindow } from "./frame/window";

test("what a page saves while its window closes is on the disk", async ({ startRiziro }) => {
  const riziro = await startRiziro();
  const page = await riziro.mainWindow();
  await page.evaluate(() => {
    // The page is about to go, so the save has to be the synchronous call; the answer to another
    // kind could come too late.
    window.addEventListener("riziro:closing", () => window.desktopAPI.updateSettingsSync({ chatContentWidth: 777 }));
  });
  // With runBeforeUnload, Playwright does not wait for the page to close, so the settings are read
  // only once the window list is empty.
  await page.close({ runBeforeUnload: true });
  await expect.poll(() => riziro.windows()).toEqual([]);
  expect(savedSettings(riziro).chatContentWidth).toBe(777);
});

test("a page that is loaded again saves first, and its window stays as it was, also after a quit", async ({
  startRiziro,
}) => {
  const riziro = await startRiziro();
  const page = await riziro.mainWindow();
  await placeWindow(page, { windowState: "maximized" });
  await page.evaluate(() => {
    window.addEventListener("riziro:closing", () => window.desktopAPI.updateSettingsSync({ chatContentWidth: 888 }));
    document.title = "旧页面";
    location.reload();
  });
  // The title set just before the reload marks the old page, so seeing Riziro means the new one
  // has loaded.
  await expect.poll(() => page.title()).toBe("Riziro");
  await riziro.mainWindow();
  expect(savedSettings(riziro).chatContentWidth).toBe(888);
  await expect.poll(() => windowPlaceOf(page)).toMatchObject({ windowState: "maximized" });

  // The second start learns the state from the same home folder, so it must be saved before the
  // app stops.
  await expect.poll(() => savedSettings(riziro).mainWindowState).toMatchObject({ isMaximized: true });
  await riziro.stop();
  const again = await (await startRiziro({ home: riziro.home })).mainWindow();
  await expect.poll(() => windowPlaceOf(again)).toMatchObject({ windowState: "maximized" });
});

test("neither a dropped file nor a link takes the page away; a drop target learns the file's path", async ({
  startRiziro,
}) => {
  const riziro = await startRiziro();
  const page = await riziro.mainWindow();
  const file = path.join(riziro.home, "笔记.txt");
  writeFileSync(file, "内容");
  await page.evaluate(() => {
    const target = document.createElement("a");
    target.id = "target";
    target.href = "https://example.com/";
    target.style.cssText = "position: fixed; inset: 0 auto auto 0; width: 100px; height: 100px; z-index: 2147483647";
    // A browser sends drop only to an element that cancelled dragover.
    target.ondragover = (event) => event.preventDefault();
    target.ondrop = async (event) => {
      target.title = await window.desktopAPI.getPathForFile(event.dataTransfer!.files[0]);
    };
    document.body.append(target);
  });

  // This point lies outside the 100-pixel target and the next one inside it, so the first drop
  // meets the app's own page.
  await drop(page, file, 500, 400);
  await drop(page, file, 50, 50);
  await expect.poll(() => page.locator("#target").getAttribute("title")).toBe(file);
  await page.locator("#target").click();
  await page.locator("#target").click({ modifiers: ["Control"] });
  expect(await page.locator("#target").getAttribute("title")).toBe(file);
  // The planted element and its title would be lost if the page had been replaced; the window list
  // shows that the link opened no other.
  expect(riziro.windows()).toEqual([page]);
});

/**
 * The drag goes through the DevTools protocol because a script in the page cannot make a file with
 * a real path. Enter, over and drop come in the order of a real drag, and mask 1 allows copying.
 */
async function drop(page: Page, file: string, x: number, y: number): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await session.send("Input.dispatchDragEvent", { type, x, y, data });
  }
  await session.detach();
}
