/*
 * Checks what is left on disk after three kinds of trouble: a host killed between two saves, a
 * machine that goes down, and a settings file that was cut off. The first two start a second
 * program on the home of the first and compare what it shows with what was last known. The third
 * starts on the damaged file, changes a setting, and looks for the old content in a file beside
 * the new one.
 */
import { expect } from "vitest";
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { keptChoice } from "./frame/kept-choices";
import { savedSettings } from "./frame/settings";
import { chooseTheme } from "./frame/settings-dialog";
import { test } from "./frame/test";

test("settings that were answered for are there after the host was killed while saving", async ({ startRiziro }) => {
  const first = await startRiziro();
  const page = await first.mainWindow();
  // Lets the page report each answered save to the test. The count lives outside the page and so
  // outlasts it.
  await page.exposeFunction("answered", (width: number) => (lastAnswered = width));
  let lastAnswered = 0;
  // Not awaited: the saves have to be still running when the host is killed.
  void page
    .evaluate(async () => {
      const { answered } = window as unknown as { answered(width: number): void };
      for (let width = 600; width <= 1400; width++) {
        await window.desktopAPI.updateSettings({ chatContentWidth: width });
        answered(width);
      }
    })
    .catch(() => {}); // Ends with the page.
  // Lets some fifty saves through first, so the kill falls into the middle of the 801.
  await expect.poll(() => lastAnswered).toBeGreaterThan(650);
  await first.kill();

  const second = await startRiziro({ home: first.home });
  const returned = await second.mainWindow();
  const { chatContentWidth } = await returned.evaluate(() => window.desktopAPI.getSettings());
  // One more save may have reached the disk without its answer getting out. With 700 answered, 701
  // is fine and 699 is a loss.
  expect(chatContentWidth).toBeGreaterThanOrEqual(lastAnswered);
});

test("how the sidebar was left a moment ago is known after the machine has gone down", async ({ startRiziro }) => {
  const first = await startRiziro();
  const page = await first.mainWindow();
  // The browser would write down the first change soon, and each further one a minute later.
  for (const isCollapsed of [true, false, true]) {
    await page.getByRole("button", { name: isCollapsed ? "收起侧边栏" : "展开侧边栏" }).click();
    // Only the first 16 characters count, so an older value further on cannot pass for the new
    // one.
    const kept = () => keptChoice(first, "riziro-sidebar-collapsed").slice(0, 16);
    await expect.poll(kept, { timeout: 30_000 }).toContain(String(isCollapsed));
  }
  await first.end();
  const returned = await (await startRiziro({ home: first.home })).mainWindow();
  await returned.getByRole("button", { name: "展开侧边栏" }).waitFor();
});

test("a damaged settings file does not keep Riziro from starting, and is kept", async ({ startRiziro }) => {
  // Breaks off inside a string, so it cannot be parsed as JSON.
  const damaged = '{ "themeMode": "dark", "browserHomeUrl": "http://exam';
  const riziro = await startRiziro({ files: { ".riziro/settings.json": damaged } });
  const page = await riziro.mainWindow();
  // Nobody knows any more whom it has before it.
  await page.getByRole("button", { name: "直接开始" }).click();
  await page.getByRole("button", { name: "跳过" }).click();
  await chooseTheme(page, "深色");
  await expect.poll(() => savedSettings(riziro).themeMode).toBe("dark");

  // The dot at the end leaves out settings.json itself, which by now holds the new theme.
  const others = readdirSync(riziro.root).filter((name) => name.startsWith("settings.json."));
  const contents = others.map((name) => readFileSync(path.join(riziro.root, name), "utf8"));
  expect(contents).toContain(damaged);
});
