/*
 * Follows a ChatGPT subscription from sign-in to sign-out against services started by the test.
 * The app reaches them through a manual proxy, and a small script takes the place of the browser
 * and notes the address it is given. Signing in has to come first, because the model choice, the
 * reply and the suggestion all depend on it.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished } from "vitest";
import { startModelProvider } from "../tools/model-provider";
import { startSubscriptionService } from "../tools/subscription-service";
import { composerOf, editorOf } from "./frame/chat";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";
import { until } from "./frame/until";

/**
 * The sign-in is caught through `xdg-open`, a command of Linux desktops.
 */
const canStandIn = process.platform === "linux";

test.runIf(canStandIn)("a ChatGPT subscription is signed in, works, suggests, and is left", async ({ startAgent }) => {
  const models = await startModelProvider({ key: "sk-service" });
  const service = await startSubscriptionService({ url: models.url, key: "sk-service" });
  const programs = mkdtempSync(path.join(tmpdir(), "riziro-browser-"));
  onTestFinished(async () => {
    service.close();
    rmSync(programs, { recursive: true });
    await models.close();
  });
  const opened = path.join(programs, "opened");
  // The file exists from the start, so reading it before the sign-in gives an empty text and no
  // error.
  writeFileSync(opened, "");
  writeFileSync(path.join(programs, "xdg-open"), `#!/bin/sh\necho "$1" > ${opened}\n`, { mode: 0o755 });
  // The folder with the script comes first in PATH, so its `xdg-open` is found before the
  // system's.
  const { page, sessionId } = await startAgent({
    environment: { ...service.environment, PATH: `${programs}:${process.env.PATH}` },
    settings: { turnSuggestionsEnabled: true },
    homeFiles: {
      ".riziro/proxy-settings.json": JSON.stringify({ enabled: true, mode: "manual", manualUrl: service.proxyUrl }),
    },
  });
  await page.evaluate((id) => window.desktopAPI.updateAgentSessionTitle(id, "订阅"), sessionId);

  await openSettings(page, "模型渠道");
  await page.getByRole("button", { name: "添加渠道" }).click();
  await page.getByRole("button", { name: "ChatGPT 订阅" }).click();
  await page.getByRole("button", { name: "登录并添加渠道" }).click();
  await page.getByRole("link", { name: "打开授权页面" }).waitFor();
  // An empty file becomes undefined, so the wait goes on until the script has written an address.
  await service.agree(await until("the browser is opened", () => readFileSync(opened, "utf8").trim() || undefined));
  await page.getByText(/15% 剩余 · \d+ 分钟后重置/).waitFor();
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: /^模型与思考/ }).click();
  await page.getByText("剩余 15%").waitFor();
  await page.getByRole("option", { name: /GPT/i }).first().click();
  await page.getByRole("button", { name: /^模型与思考 · GPT/i }).waitFor();
  // The first reply answers the message and the second becomes the suggestion. 建议： is dropped, so
  // the placeholder begins with 运行一遍测试.
  models.play({ steps: [{ say: "登录页已经改好。" }] }, { steps: [{ say: "建议：运行一遍测试。" }] });
  await composerOf(page).fill("改一下登录页");
  await page.keyboard.press("Enter");
  await page.locator('[aria-placeholder^="运行一遍测试"]').waitFor();
  // The suggestion must still be offered after the page has loaded anew.
  await page.reload();
  await page.locator('[contenteditable][aria-placeholder^="运行一遍测试"]').click();
  await page.keyboard.press("Tab");
  await page.keyboard.type("!");
  // Tab turned the suggestion into real text without its 。, and the typed mark follows it.
  await expect.poll(() => editorOf(page).textContent()).toBe("运行一遍测试!");

  await openSettings(page, "模型渠道");
  await page.getByText(/ChatGPT 订阅 · /).click();
  await page.getByRole("button", { name: "退出登录" }).click();
  await page.getByRole("button", { name: "登录 ChatGPT" }).waitFor();
  expect(await page.getByRole("region", { name: "订阅额度" }).count()).toBe(0);
});
