/*
 * Drives the page of controls in a real browser, mostly by keyboard, and checks focus, selection
 * and visible text. One server, one browser and one page serve all tests, so whatever a test
 * leaves behind, such as the size of the window, is there for the next. Errors of the page gather
 * in a shared list that is checked after each test.
 */
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { serveControls, startBrowser } from "./browse.mjs";

// The machine does other things at the same time.

let controls: Awaited<ReturnType<typeof serveControls>>;
let browser: Browser;
let page: Page;
/**
 * Never emptied: one error fails the test it came in and every later one.
 */
const faults: string[] = [];

beforeAll(async () => {
  [controls, browser] = await Promise.all([serveControls(), startBrowser()]);
  page = await browser.newPage();
  // Both listeners are set before the page is opened, so errors of its first load count too.
  page.on("pageerror", ({ message }) => faults.push(message));
  page.on("console", (line) => line.type() === "error" && faults.push(line.text()));
  await page.goto(controls.address);
});
afterEach(() => expect(faults).toEqual([]));
afterAll(async () => {
  await browser.close();
  await controls.close();
});

/**
 * Looks only once, so callers poll where the focus moves a moment later.
 */
const hasFocus = (role: "button" | "textbox" | "option", name: string) =>
  page.getByRole(role, { name, exact: true }).evaluate((element) => element === document.activeElement);

test("a long select is searched, and chosen from without the mouse", async () => {
  const select = page.getByRole("combobox", { name: "默认模型" });
  await select.focus();
  await page.keyboard.press("ArrowDown");
  const search = page.getByRole("combobox", { name: "搜索默认模型" });
  await search.fill("翻译");
  await search.press("Enter");
  // Until the search field is gone, the select's name could match both, since "搜索默认模型" contains
  // "默认模型".
  await search.waitFor({ state: "detached" });
  expect(await select.textContent()).toBe("翻译");
});

test("a list is moved through with the arrow keys, and its selection follows", async () => {
  // Looked up anew at each use, so after the keys it means the option selected by then.
  const selected = page.getByRole("listbox", { name: "模型" }).getByRole("option", { selected: true });
  await selected.focus();
  await page.keyboard.press("End");
  await page.keyboard.press("ArrowUp");
  expect(await selected.textContent()).toContain("预览版");
  expect(await selected.evaluate((element) => element === document.activeElement)).toBe(true);
});

test("a secret shows only while its user wants to see it", async () => {
  const secret = page.getByLabel("API Key", { exact: true });
  expect(await secret.getAttribute("type")).toBe("password");
  // Name and state are both part of the search, so a button whose label and pressed state disagree
  // is not found.
  await page.getByRole("button", { name: "显示API Key", pressed: false }).click();
  expect(await secret.getAttribute("type")).toBe("text");
  await page.getByRole("button", { name: "隐藏API Key", pressed: true }).click();
  expect(await secret.getAttribute("type")).toBe("password");
});

test("a dialog that a menu opened gives the focus back to the menu's button", async () => {
  await page.getByRole("button", { name: "菜单" }).focus();
  await page.keyboard.press("Enter");
  await page.getByRole("menuitem", { name: "重命名" }).press("Enter");
  await expect.poll(() => hasFocus("textbox", "名称")).toBe(true);
  await page.keyboard.press("Escape");
  await expect.poll(() => hasFocus("button", "菜单")).toBe(true);
});

test("a dialog gives the focus back to its button, though its field took it first", async () => {
  await page.getByRole("button", { name: "对话框" }).press("Enter");
  await expect.poll(() => hasFocus("textbox", "名称")).toBe(true);
  await page.keyboard.press("Escape");
  await expect.poll(() => hasFocus("button", "对话框")).toBe(true);
});

test("text that does not fit is shown as a whole under the pointer", async () => {
  // Narrow enough that the long name is cut off.
  await page.setViewportSize({ width: 420, height: 800 });
  await page.getByRole("option", { name: /预览版/ }).hover();
  expect(await page.getByRole("tooltip").textContent()).toBe(
    "深度思考 · 预览版，名字特别长的模型，用来看看放不下时会怎样",
  );
  await page.getByRole("option", { name: "快速回答" }).hover();
  // A tooltip for the short name, which fits, would keep this waiting until it fails.
  await page.getByRole("tooltip").waitFor({ state: "hidden" });
});
