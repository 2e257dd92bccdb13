import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { startAccountService } from "../tools/account-service";
import { startModelProvider } from "../tools/model-provider";
import { askAgent } from "./frame/agent";
import { ask, composerOf, messagesOf } from "./frame/chat";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

const KEY = "sk-of-the-team";

async function startService() {
  const models = await startModelProvider({ key: KEY });
  const service = await startAccountService({ models: { url: models.url, key: KEY } });
  onTestFinished(() => Promise.all([service.close(), models.close()]).then(() => {}));
  const home = mkdtempSync(path.join(tmpdir(), "riziro-home-"));
  const options = {
    home,
    files: { "addresses.json": JSON.stringify({ service: service.url }) },
    environment: { RIZIRO_ADDRESSES: path.join(home, "addresses.json") },
  };
  return { models, service, options };
}

async function signIn(page: Page, email: string, password: string): Promise<void> {
  await openSettings(page, "账号");
  await page.getByRole("button", { name: "登录或注册" }).click();
  await page.getByLabel("邮箱", { exact: true }).fill(email);
  await page.getByLabel("密码", { exact: true }).fill(password);
  await page.keyboard.press("Enter");
}

test("a member signs in once and has the team's models in Chat and for agents", async ({ startRiziro }) => {
  const { models, service, options } = await startService();
  service.addMember("li@team.test", "secret-1");
  const riziro = await startRiziro(options);
  const page = await riziro.mainWindow();
  await signIn(page, "li@team.test", "wrong");
  await page.getByText("邮箱或密码错误").waitFor();
  await page.getByLabel("密码", { exact: true }).fill("secret-1");
  await page.keyboard.press("Enter");
  await page.getByText("已登录: li@team.test").waitFor();
  await page.keyboard.press("Escape");

  models.play({ steps: [{ say: "团队的模型在这里。" }] });
  await composerOf(page).waitFor();
  await ask(page, "你好，请介绍一下你自己和你能做的事情");
  expect(await messagesOf(page, "assistant").last().textContent()).toContain("团队的模型在这里。");

  await page.getByRole("button", { name: "Agent", exact: true }).click();
  await composerOf(page).waitFor();
  models.play({ steps: [{ say: "Agent 也能用。" }] });
  await askAgent(page, "看看这个文件夹");
  expect(await messagesOf(page, "assistant").last().textContent()).toContain("Agent 也能用。");
});
