import type { Locator, Page } from "playwright-core";
import { expect } from "vitest";
import { askAgent, reply } from "./frame/agent";
import { test } from "./frame/test";

const barTabs = (page: Page) => page.getByRole("tab").allInnerTexts();
const tabsBeside = (page: Page) => page.locator("[data-right-tab-id]").allInnerTexts();
const tabBeside = (page: Page, title: string) => page.locator("[data-right-tab-id]").filter({ hasText: title });

/** As a hand does it: pressed, moved on the way, and let go at a place inside the other element. */
async function drag(handle: Locator, onto: Locator, across: number, down: number): Promise<void> {
  const page = handle.page();
  await handle.hover({ position: { x: 20, y: 10 } });
  await page.mouse.down();
  const { x, y, width, height } = (await onto.boundingBox())!;
  await page.mouse.move(x + width * across, y + height * down, { steps: 10 });
  await page.mouse.up();
}

test("files and a terminal stand beside the conversation, change places with it and close by key", async ({
  startAgent,
}) => {
  const lines = (name: string) => Array.from({ length: 200 }, (_, index) => `${name} ${index + 1}`).join("\n");
  const names = ["甲.txt", "乙.txt", "丙.txt"];
  const files = Object.fromEntries(names.map((name) => [name, lines(name)]));
  const { page, provider } = await startAgent({ files: { ...files, "丁.html": "丁" } });
  await page.setViewportSize({ width: 1500, height: 800 });
  provider.play(reply({ say: [...names, "丁.html"].map((name) => `[${name}](${name})`).join("，") }));
  await askAgent(page, "写三个文件");
  const session = page.getByRole("tab", { name: "写三个文件" });
  for (const name of names) {
    await page.locator("[data-file-chip]").filter({ hasText: name }).click();
    await tabBeside(page, name).waitFor();
  }
  await page.keyboard.press("Control+`");
  await page.locator("[data-terminal-id] textarea").waitFor({ state: "attached" });
  await expect.poll(() => tabsBeside(page)).toEqual([...names, "终端"]);

  // Into another order, into the tab bar, and from there beside the conversation.
  await drag(tabBeside(page, "丙.txt"), tabBeside(page, "甲.txt"), 0.1, 0.5);
  await expect.poll(() => tabsBeside(page)).toEqual(["丙.txt", "甲.txt", "乙.txt", "终端"]);
  await drag(tabBeside(page, "甲.txt"), page.getByRole("tablist", { name: "标签页" }), 0.6, 0.5);
  await expect.poll(() => barTabs(page)).toEqual(["草稿纸", "写三个文件", "甲.txt"]);

  // DevTools leaves a release over a page in a frame to that page. Even then no tab hangs on the pointer.
  await session.click();
  await page.locator("[data-file-chip]").filter({ hasText: "丁.html" }).click();
  const framed = page.locator("iframe[title$='丁.html']");
  await framed.waitFor();
  await drag(page.getByRole("tab", { name: "甲.txt" }), framed, 0.5, 0.5);
  await page.mouse.move(600, 400);
  await expect.poll(() => page.locator("[data-tab-dragging]").count()).toBe(0);
  await page.getByRole("button", { name: "关闭 丁.html" }).click();

  await page.keyboard.press("Control+\\");
  await session.click();
  await drag(page.getByRole("tab", { name: "甲.txt" }), page.getByRole("tabpanel"), 0.9, 0.5);
  const pair = page.getByRole("tab", { name: "组合标签页：写三个文件 与 甲.txt（左右双栏）" });
  await pair.waitFor();

  // Pushed out of the view, it has its own tab again.
  const divider = page.getByRole("separator", { name: "左右两栏的分界" });
  await divider.press("ArrowLeft");
  await divider.hover();
  const { x, y } = (await divider.boundingBox())!;
  await page.mouse.down();
  await page.mouse.move(x + 100, y + 300, { steps: 5 });
  await page.mouse.move(1490, y + 300, { steps: 10 });
  await page.mouse.up();
  await expect.poll(() => barTabs(page)).toEqual(["草稿纸", "写三个文件", "甲.txt"]);

  // The key closes the work that has the focus, and the focus stays near.
  await page.keyboard.press("Control+\\");
  await tabBeside(page, "丙.txt").click();
  await page.keyboard.press("Alt+ArrowDown");
  await page.keyboard.press("Control+w");
  await expect.poll(() => tabsBeside(page)).toEqual(["乙.txt", "终端"]);
  await expect
    .poll(() => page.evaluate(() => document.activeElement!.closest("[data-right-tab-id]") !== null))
    .toBe(true);

  // Who chooses a terminal types in it.
  await tabBeside(page, "终端").click();
  await expect.poll(() => page.evaluate(() => document.activeElement!.closest("[data-terminal-id]"))).not.toBeNull();

  // It stays in front when the window has no room for both any more.
  await page.setViewportSize({ width: 800, height: 800 });
  await expect.poll(() => page.getByRole("tab", { selected: true }).innerText()).toBe("终端");
  await page.setViewportSize({ width: 1500, height: 800 });
  await expect.poll(() => tabsBeside(page)).toEqual(["乙.txt", "终端"]);

  // A reload takes neither the shell nor the file, and leaves in front what was there.
  await page.setViewportSize({ width: 800, height: 800 });
  await page.getByRole("tab", { name: "乙.txt" }).click();
  await page.reload();
  await page.getByText("乙.txt 1", { exact: true }).waitFor();
  await expect.poll(() => page.getByRole("tab", { selected: true }).innerText()).toBe("乙.txt");
  await page.setViewportSize({ width: 1500, height: 800 });
  await expect.poll(() => tabsBeside(page)).toEqual(["乙.txt", "终端"]);
});
