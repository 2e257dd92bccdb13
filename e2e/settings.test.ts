/*
 * Tests the settings through the running app: by keyboard, by search, and by typing values that
 * are incomplete, unusual or wrong. Results are checked on the screen and also in what is stored,
 * either through the desktop API, the saved settings or a second start with the same home. Saving
 * happens in the background, so most checks poll instead of reading once.
 */
import type { Locator, Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { asElsewhere, startLoopbackProxy } from "../tools/loopback-proxy";
import { startModelProvider } from "../tools/model-provider";
import { focused, tabTo } from "./frame/keyboard";
import { savedSettings } from "./frame/settings";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";
import { until } from "./frame/until";

test("a theme chosen by keyboard alone survives a restart", async ({ startRiziro }) => {
  const first = await startRiziro();
  const page = await first.mainWindow();
  await page.keyboard.press("ControlOrMeta+,");
  // The keys typed next go to whatever has the focus, so the search field must have it first.
  await expect.poll(() => focused(page)).toBe("搜索设置");
  await page.keyboard.type("夜间");
  await page.keyboard.press("Enter");
  await tabTo(page, "浅色");
  // The tab key reaches the group at "浅色"; the arrow moves to the neighbour, and Enter chooses it.
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Enter");
  await expect.poll(() => page.evaluate(() => document.documentElement.className)).toContain("dark");
  // Who changes their mind at once is heard, though the first choice is still being saved.
  await page.evaluate(() => {
    // The focus is still on the dark button. Both clicks happen in one go inside the page, so the
    // second arrives before the first can have been stored, and dark has to win.
    const dark = document.activeElement as HTMLElement;
    (dark.previousElementSibling as HTMLElement).click();
    dark.click();
  });

  // Escape empties the search first, and gives the focus back when it closes the settings.
  await page.getByRole("searchbox").focus();
  await page.keyboard.press("Escape");
  expect(await page.getByRole("searchbox").inputValue()).toBe("");
  await page.keyboard.press("Escape");
  // Detached rather than hidden, so the settings are really closed before the app is stopped.
  await page.getByRole("navigation", { name: "设置导航" }).waitFor({ state: "detached" });
  await first.stop();

  // The same home is the only link between the two runs, so the theme can only come from what was
  // stored.
  const second = await startRiziro({ home: first.home });
  const returned = await second.mainWindow();
  await expect.poll(() => returned.evaluate(() => document.documentElement.className)).toContain("dark");
  await returned.getByRole("button", { name: "打开设置" }).click();
  await returned.getByRole("option", { name: "外观" }).click();
  await returned.getByRole("button", { name: "深色", exact: true, pressed: true }).waitFor();
});

test("a setting is found by its name on the screen, and brought into view", async ({ startRiziro }) => {
  const page = await (await startRiziro()).mainWindow();
  await page.keyboard.press("ControlOrMeta+,");
  const search = page.getByRole("searchbox");
  // Neither name is confirmed with Enter here. The last one stays in the field, so the Enter after
  // the loop opens "站点图标服务".
  for (const [name, tab] of [
    ["长文本粘贴为附件", "使用偏好"],
    ["站点图标服务", "通用"],
  ] as const) {
    await search.fill(name);
    await page.getByRole("option", { name: tab }).filter({ hasText: name }).waitFor();
  }
  await search.press("Enter");
  const revealed = page.locator("[data-setting][data-revealed]");
  // The mark moves to the setting found, and polling allows for the page that has to open first.
  await expect.poll(() => revealed.innerText()).toContain("站点图标服务");
  // Folded, and in a card that waits for the host.
  await search.fill("常用词");
  await expect.poll(() => revealed.filter({ hasText: "常用词" }).isVisible()).toBe(true);
  // A choice among several, too.
  await search.fill("深色");
  await page.getByRole("option", { name: "外观" }).filter({ hasText: "深色" }).waitFor();
  await search.press("Enter");
  await expect.poll(() => focused(page)).toBe("深色");
});

test("a channel with unsaved changes is not left without a word", async ({ startRiziro }) => {
  const riziro = await startRiziro();
  const page = await riziro.mainWindow();
  // The same question is expected on both ways out, by another tab and by Escape, so one locator
  // serves for both.
  const guard = page.getByRole("alertdialog", { name: "放弃未保存的更改？" });
  const key = page.getByLabel("API Key", { exact: true });
  await page.getByRole("button", { name: "添加渠道" }).click();
  await page.getByRole("button", { name: "自定义（OpenAI 兼容）" }).click();
  await key.fill("sk-unfinished");

  // What is missing stands in the form.
  await key.press("Enter");
  await page.getByText("请填写服务端点").waitFor();
  // A failed save is reported in the form itself; the question is only for leaving.
  expect(await guard.isVisible()).toBe(false);

  await page.getByRole("option", { name: "外观" }).click();
  await guard.getByRole("button", { name: "留在当前页" }).click();
  await guard.waitFor({ state: "detached" });
  // Staying must keep the unsaved text, not just the page.
  expect(await key.inputValue()).toBe("sk-unfinished");

  await key.press("Escape");
  // Its address is missing, so it cannot be saved and the user stays.
  await guard.getByRole("button", { name: "保存并离开" }).click();
  // The message may stand in more than one place by now, and the first is enough.
  await page.getByText("请填写服务端点").first().waitFor();
  expect(await guard.isVisible()).toBe(true);
  await guard.getByRole("button", { name: "放弃并离开" }).click();
  await page.getByRole("navigation", { name: "设置导航" }).waitFor({ state: "detached" });
  // Read from the app and not from the screen: neither failed attempt to save has left a channel
  // behind.
  expect(await page.evaluate(() => window.desktopAPI.listChannels())).toEqual([]);
});

test("a notice lies over the settings, and to close it is not to leave them", async ({ startRiziro }) => {
  const page = await (await startRiziro()).mainWindow();
  await openSettings(page, "输入工具栏");
  const reset = page.getByRole("button", { name: "恢复默认" });
  // A notice goes by itself after four seconds, and whoever comes too late asks for another one.
  await until("a notice is closed by hand", async () => {
    await reset.click();
    // The timeout is longer than the four seconds of a notice. If the notice goes before the click
    // lands, the click fails, the result is false and the next round asks for a new one.
    const closed = page.getByRole("button", { name: "关闭通知" }).first().click({ timeout: 5_000 });
    return closed.then(
      () => true,
      () => false,
    );
  });
  await expect.poll(() => page.getByText("工具栏设置已保存").count()).toBe(0);
  expect(await reset.isVisible()).toBe(true);
});

test("the proxy is off, the system's or one's own, and stays so", async ({ startRiziro }) => {
  let riziro = await startRiziro({ environment: { http_proxy: "http://127.0.0.1:8118" } });
  // Stops the app and starts it with the same home, then replaces riziro so that the next call
  // stops the right instance. The http_proxy variable is not passed on, so what appears later
  // comes from the stored settings.
  const reopen = async () => {
    await riziro.stop();
    riziro = await startRiziro({ home: riziro.home });
    const page = await riziro.mainWindow();
    await openSettings(page, "网络代理");
    return page;
  };

  let page = await riziro.mainWindow();
  await openSettings(page, "网络代理");
  await page.getByRole("button", { name: "跟随系统" }).click();
  await page.getByText("http://127.0.0.1:8118").waitFor();

  await page.getByRole("button", { name: "手动设置" }).click();
  // Nothing clicks the field: the choice of "手动设置" has to put the focus there itself.
  await page.keyboard.type("127.0.0.1:端口");
  await page.keyboard.press("Enter");
  await page.getByText("请填写完整的地址").waitFor();
  // Escape takes back what was typed; whoever leaves the settings has finished typing.
  const address = page.getByLabel("代理地址");
  await address.fill("127.0.0.1:1");
  await page.keyboard.press("Escape");
  // Escape goes back to the last text that was confirmed, even though that one was refused.
  expect(await address.inputValue()).toBe("127.0.0.1:端口");
  await address.fill("127.0.0.1:1");
  await page.getByRole("button", { name: "关闭设置" }).click();
  await expect.poll(() => savedProxy(page)).toMatchObject({ enabled: true, manualUrl: "http://127.0.0.1:1" });

  page = await reopen();
  await expect.poll(() => page.getByLabel("代理地址").inputValue()).toBe("http://127.0.0.1:1");
  await page.getByRole("button", { name: "测试代理" }).click();
  // Nothing is expected to listen on port 1, so the test of the proxy fails quickly and without a
  // network.
  await page.getByText("无法连接代理 127.0.0.1:1").waitFor();
  await page.getByRole("button", { name: "不使用" }).click();
  await expect.poll(() => savedProxy(page)).toMatchObject({ enabled: false });

  page = await reopen();
  await page.getByRole("button", { name: "不使用", pressed: true }).waitFor();
});

test("a number or a time that is typed is that one, in whatever way people write it, and what is none stays with its error", async ({
  startAgent,
}) => {
  const { page, riziro } = await startAgent();
  // Replaces the whole content, as a person would, and leaves the field with Tab, which is what
  // confirms the value. insertText puts in the characters without single key presses, so
  // full-width digits and Chinese arrive as written.
  const type = async (field: Locator, text: string) => {
    await field.click();
    await field.press("ControlOrMeta+A");
    await page.keyboard.insertText(text);
    await page.keyboard.press("Tab");
  };
  await openSettings(page, "Agent");
  const budget = page.getByRole("textbox", { name: "预算上限" });
  for (const [typed, stored] of [
    ["0.25", 0.25],
    ["１０", 10],
    ["1,200", 1200],
    ["2.5 美元", 2.5],
    ["１．５", 1.5],
  ] as const) {
    await type(budget, typed);
    // The stored number and the text in the field are checked separately: "1,200" has to be stored
    // as 1200 and also be shown as "1200".
    await expect.poll(() => savedSettings(riziro).agentMaxBudgetUsd).toBe(stored);
    await expect.poll(() => budget.inputValue()).toBe(String(stored));
  }
  for (const typed of ["-1", "很多", "99999"]) {
    await type(budget, typed);
    await page.getByText("请填 0 到 10000 的数").waitFor();
    // The wrong text stays for the user to correct, while the stored number is still 1.5 from the
    // last row above.
    expect([await budget.inputValue(), savedSettings(riziro).agentMaxBudgetUsd]).toEqual([typed, 1.5]);
  }
  await type(budget, "");
  await expect.poll(() => savedSettings(riziro).agentMaxBudgetUsd).toBe(0);

  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "日程，" }).click();
  await page.getByRole("button", { name: "定时任务", exact: true }).click();
  await page.getByRole("button", { name: "新建定时任务" }).first().click();
  const time = page.getByRole("textbox", { name: "第 1 个时刻" });
  // Full-width digits, the half of the day and "半" are all understood: "下午6点" becomes "18:00" and
  // "7点半" becomes "07:30".
  for (const [typed, shown] of [
    ["１８：３０", "18:30"],
    ["下午6点", "18:00"],
    ["7点半", "07:30"],
  ] as const) {
    await type(time, typed);
    await expect.poll(() => time.inputValue()).toBe(shown);
  }
  await type(time, "25点");
  await page.getByText("请写成 18:30").waitFor();
});

test("an address that has just been typed is the one that is tested and taken", async ({ startRiziro }) => {
  const provider = await startModelProvider({ key: "sk-1" });
  const proxy = await startLoopbackProxy({ login: "me:geheim" });
  // Registered before the app starts, so both servers are closed even if a later step fails.
  onTestFinished(() => {
    proxy.close();
    return provider.close();
  });
  // The stored address leads nowhere. If the test took it instead of the one just typed, the proxy
  // could not respond and the wait below would fail.
  const before = JSON.stringify({ enabled: true, mode: "manual", manualUrl: "http://127.0.0.1:1" });
  const riziro = await startRiziro({ files: { ".riziro/proxy-settings.json": before } });
  const page = await riziro.mainWindow();
  await openSettings(page, "网络代理");
  // Typed without Enter; the click on the test button has to take it over.
  await page.getByLabel("代理地址").fill(`me:geheim@${proxy.address}`);
  await page.getByRole("button", { name: "测试代理" }).click();
  await page.getByText(`代理 ${proxy.address} 有响应`).waitFor();
  // The password is left out of the field, and only the user name remains visible.
  await expect.poll(() => page.getByLabel("代理地址").inputValue()).toBe(`http://me@${proxy.address}`);

  await page.getByRole("option", { name: "模型渠道" }).click();
  await page.getByRole("button", { name: "OpenAI", exact: true }).click();
  await page.getByLabel("API Key", { exact: true }).fill("sk-1");
  await page.getByLabel("服务端点").fill(`${asElsewhere(provider.url)}/v1`);
  await page.getByRole("button", { name: "获取模型" }).click();
  await page.getByRole("switch", { name: "启用 riziro-small" }).waitFor();
  // Exactly one connection went through the proxy, to the host of the typed endpoint, so the
  // unsaved address was used and by way of the new proxy.
  expect(proxy.targets).toEqual([new URL(asElsewhere(provider.url)).host]);
  // The password was typed, stored and used by now, and still must not appear in the log.
  expect(riziro.log()).not.toContain("geheim");
});

/**
 * Asks the app itself, so the tests see what is in force and not what the form shows. It is
 * defined below its users, which works because the tests run after the module has loaded.
 */
const savedProxy = (page: Page) => page.evaluate(() => window.desktopAPI.getProxySettings());
