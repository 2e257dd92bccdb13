/*
 * Tests what a person can arrange to their taste: skins, shortcuts and the tools beside the input.
 * In the first test a scripted agent installs a skin, and a loopback server notes any request that
 * a skin's stylesheet causes. Which skin is worn is read from a CSS variable on the root element.
 * The second test sets a shortcut and the tools in the settings, then looks for both after a
 * restart on the same home.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { askAgent } from "./frame/agent";
import { savedSettings } from "./frame/settings";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

const rootStyle = (page: Page, name: string) =>
  page.evaluate((key) => getComputedStyle(document.documentElement).getPropertyValue(key).trim(), name);
/**
 * Waits until the dialog is out of the page, so that nothing after it meets a dialog that is still
 * closing.
 */
const closeSettings = async (page: Page) => {
  await page.keyboard.press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
};

test("an agent makes a skin, the person takes it off and puts it on again; a hostile one calls nowhere", async ({
  startAgent,
}) => {
  const heard: unknown[] = [];
  // Every request is noted before it is answered, so an empty list means that no style reached the
  // outside.
  const site = await startLoopbackServer(({ url }, response) => void (heard.push(url), response.end()));
  onTestFinished(site.close);
  const outside = `${site.url}/x.png`;
  // It also sets a colour of its own. If it were ever applied, the variable would show that even
  // without a request.
  const hostile = `:root { --primary: 1 90% 40%; } body { background: image-set("${outside}" 1x) }`;

  const { page, provider, riziro } = await startAgent({});
  const skin = { id: "deep-sea", name: "深海", tone: "dark" };
  // The model first tries the hostile style, then a plain one under the same id, then answers. The
  // second call works only if the refused one left nothing that blocks the id.
  provider.play(
    { steps: [{ call: "create_skin", with: { ...skin, skinCss: hostile } }] },
    { steps: [{ call: "create_skin", with: { ...skin, skinCss: ":root { --primary: 190 80% 35%; }" } }] },
    { steps: [{ say: "换好了" }] },
  );
  await askAgent(page, "做一个深海皮肤");
  await expect.poll(() => rootStyle(page, "--primary")).toBe("190 80% 35%");
  await expect.poll(() => page.evaluate(() => document.documentElement.className)).toContain("dark");
  // The reason for the refusal goes back to the model as part of the next request, so it can be
  // found in the request bodies.
  expect(JSON.stringify(provider.requests.map(({ body }) => body))).toContain("仅允许引用 assets/");

  await openSettings(page, "外观");
  // Choosing a plain theme takes the skin off and leaves it in the library, where it is chosen
  // again below.
  await page.getByRole("button", { name: "浅色", exact: true }).click();
  await expect.poll(() => rootStyle(page, "--primary")).not.toBe("190 80% 35%");
  await page.getByRole("button", { name: "使用皮肤 深海" }).click();
  await expect.poll(() => rootStyle(page, "--primary")).toBe("190 80% 35%");

  // One that came past the installation is looked at all the same.
  const folder = path.join(riziro.root, "skins/trap");
  // mkdirSync makes no parent folders here, so this relies on the skins folder that exists once 深海
  // is installed.
  mkdirSync(folder);
  writeFileSync(path.join(folder, "manifest.json"), JSON.stringify({ id: "trap", name: "陷阱", tone: "light" }));
  writeFileSync(path.join(folder, "skin.css"), hostile);
  await page.getByRole("button", { name: "刷新皮肤库" }).click();
  await page.getByRole("button", { name: "使用皮肤 陷阱" }).click();
  await page.getByText("没有通过安全检查").waitFor();
  // The skin worn before stays on, and the outside server has still heard nothing.
  expect([await rootStyle(page, "--primary"), heard]).toEqual(["190 80% 35%", []]);

  // Whoever wears a skin that is deleted gets another theme.
  await page.evaluate(() => window.desktopAPI.deleteUserSkin("deep-sea"));
  await page.getByRole("button", { name: "深色", exact: true, pressed: true }).waitFor();
  // 深海 was a dark skin, so dark is the mode that stays after it is deleted.
  await expect.poll(() => savedSettings(riziro)).toMatchObject({ themeMode: "dark", themeStyle: "default" });
});

test("keys and tools that were arranged hold at once, and after a restart", async ({ startRiziro }) => {
  const first = await startRiziro();
  let page = await first.mainWindow();
  await openSettings(page, "快捷键");
  const recorder = page.getByRole("button", { name: "录制 toggle-sidebar 的快捷键" });
  await recorder.click();
  // Shift with a letter is no shortcut, so the recorder goes on asking.
  await page.keyboard.press("Shift+K");
  await page.getByText("请按下快捷键...").waitFor();
  // This one is taken by another action: the recorder names the conflict and has to be started
  // again.
  await page.keyboard.press("Control+N");
  await page.getByText("Ctrl+N 与「新建对话」冲突").waitFor();
  await page.getByRole("button", { name: "重录" }).click();
  await page.keyboard.press("Control+Shift+E");
  await page.getByRole("button", { name: "保存" }).click();
  await expect.poll(() => recorder.innerText()).toBe("Ctrl+Shift+E");

  await page.getByRole("option", { name: "输入工具栏" }).click();
  await page.getByRole("switch", { name: "思考模式显示" }).click();
  await page.getByRole("button", { name: "上移附件" }).click();
  // The button is disabled once the attachment tool is first and can go no higher.
  await page.getByRole("button", { name: "上移附件", disabled: true }).waitFor();
  await closeSettings(page);
  await first.stop();

  const second = await startRiziro({ home: first.home });
  page = await second.mainWindow();
  // Stands for the whole sidebar: it is there while the sidebar is open and leaves the page with
  // it.
  const sidebar = page.getByRole("navigation", { name: "侧边栏" }).getByRole("button", { name: "新建对话" });
  await sidebar.click();
  const tools = page.getByRole("toolbar", { name: "输入工具" }).getByRole("button");
  await expect.poll(() => tools.first().getAttribute("aria-label")).toBe("添加附件");
  // A count does not wait. It means something here because the line above has already seen the
  // toolbar.
  expect(await page.getByRole("button", { name: "开启思考模式" }).count()).toBe(0);
  await page.keyboard.press("Control+Shift+E");
  await sidebar.waitFor({ state: "detached" });
});
