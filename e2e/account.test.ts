/*
 * Drives the application's window through the life of a team account, with an account service and
 * a model provider started for each test. The first test signs in, runs out of credits in the
 * middle of an agent's work, pays, restarts and signs out. The second registers, redeems a plan
 * code and comes back to an unpaid order. The steps go through the interface, while the service
 * and member objects change or check what the server side holds.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { EMAIL_CODE, PLAN_CODE, startAccountService } from "../tools/account-service";
import { startModelProvider } from "../tools/model-provider";
import { addressesFile } from "../tools/testing/addresses-file";
import { bash, isRead, reply, showAgents } from "./frame/agent";
import { ask, composerOf, messagesOf, send } from "./frame/chat";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";
import { until } from "./frame/until";

const KEY = "sk-of-the-team";

/**
 * The provider and the account service get the same key, and the service also gets the provider's
 * address. Both are closed when the test finishes, even if it fails. The home is made here and not
 * by the application, so that a test can start twice with the same options and find the same data.
 */
async function startService() {
  const models = await startModelProvider({ key: KEY });
  const service = await startAccountService({ models: { url: models.url, key: KEY } });
  onTestFinished(() => Promise.all([service.close(), models.close()]).then(() => {}));
  const home = mkdtempSync(path.join(tmpdir(), "riziro-home-"));
  const options = { home, environment: { RIZIRO_ADDRESSES: addressesFile({ service: service.url }) } };
  return { models, service, options };
}

test("a member signs in once, and Chat and agents use the team's models until the credits are used up", async ({
  startRiziro,
}) => {
  const { models, service, options } = await startService();
  const member = service.addMember("li@team.test", "secret-1");
  const settings = { turnSuggestionsEnabled: false };
  // Page and application are replaced after the restart at the end, so neither is a constant.
  let riziro = await startRiziro({
    ...options,
    files: { ".riziro/settings.json": JSON.stringify(settings) },
  });
  let page = await riziro.mainWindow();
  await page.getByRole("button", { name: "登录团队账号" }).click();
  await page.getByRole("button", { name: "登录或注册" }).click();
  await page.getByLabel("邮箱", { exact: true }).fill("li@team.test");
  // The wrong password comes first and must leave the dialog open with the address in it, because
  // only the password is filled in again.
  for (const [password, answer] of [
    ["wrong", "邮箱或密码错误"],
    ["secret-1", "已登录: li@team.test"],
  ] as const) {
    await page.getByLabel("密码", { exact: true }).fill(password);
    await page.keyboard.press("Enter");
    await page.getByText(answer).waitFor();
  }
  await page.getByRole("option", { name: "API 密钥" }).click();
  await page.getByRole("button", { name: "新建密钥" }).click();
  await page.getByLabel("名称", { exact: true }).fill("脚本");
  await page.keyboard.press("Enter");
  await page.getByText("密钥已创建，只显示这一次").waitFor();
  // Leaves the page while the new key is still on it and comes back. The key is shown only once,
  // so it must still be there until the user confirms that it is saved.
  await page.getByRole("option", { name: "Chat 工具" }).click();
  await page.getByRole("button", { name: "自带 Key" }).waitFor();
  await page.getByRole("option", { name: "API 密钥" }).click();
  await page.getByRole("button", { name: "我已保存" }).click();
  await page.getByRole("option", { name: "Chat 工具" }).click();
  await page.getByRole("button", { name: "自带 Key" }).click();
  await page.getByLabel("OpenAI API Key", { exact: true }).waitFor();
  await page.getByRole("button", { name: "Riziro 官方" }).click();
  await page.getByText("每张成功的图片扣 5 积分").waitFor();
  await page.getByRole("button", { name: "测试图片服务" }).click();
  await page.getByText("连接成功，Riziro 官方生图服务可用").waitFor();
  await closeSettings(page);

  await page.getByRole("button", { name: "新建对话" }).click();
  await composerOf(page).waitFor();
  // The answer is handed to the provider before the question is sent, since the request follows at
  // once.
  models.play(reply({ say: "团队的模型在这里。" }));
  await ask(page, "你好");
  expect(await messagesOf(page, "assistant").last().textContent()).toContain("团队的模型在这里。");

  await showAgents(page);
  // Holds the agent's answer between its first words and the command. The test waits for those
  // words, then revokes the access and uses up the credits, and only then lets the answer go on.
  // So the shortage meets a turn that has already begun.
  const isUsedUp = Promise.withResolvers<void>();
  models.play(reply({ say: "我先看看。" }, { after: isUsedUp.promise }, bash("pwd")));
  await send(page, "做事");
  await page.getByText("我先看看。").waitFor();
  service.revoke("access");
  member.credits.used = 1000;
  isUsedUp.resolve();
  await page.getByText("团队账号的积分不足").waitFor();
  await page.getByRole("button", { name: "查看额度" }).click();
  await page.getByRole("button", { name: "充值", exact: true }).click();
  await page.getByRole("region", { name: "待支付订单" }).waitFor();
  // The credits come back and the order is settled before the click, so that the query for the
  // payment finds it paid.
  member.credits.used = 0;
  service.settleOrder("paid");
  await page.getByRole("button", { name: "我已支付，立即查询" }).click();
  // Either wording will do, as the page may report the confirmed payment or already the credits.
  await page.getByText(/支付已确认|已到账/).waitFor();
  await closeSettings(page);
  // Retrying must continue the interrupted turn, so its answer has to be ready before the click.
  models.play(reply({ say: "接着做完了。" }));
  await page.getByRole("button", { name: "重试" }).click();
  await page.getByText("接着做完了。").waitFor();

  await riziro.stop();
  // The same home is used again, this time without writing a settings file. The button for signing
  // out is there without another sign-in, which shows that the account has outlived the restart.
  riziro = await startRiziro(options);
  page = await riziro.mainWindow();
  await openSettings(page, "账号");
  await page.getByRole("button", { name: "退出登录" }).click();
  await page.getByText("已退出登录，自配模型渠道已保留").waitFor();
  // The test has set up no channel of its own, so after signing out the list must be empty. On the
  // side of the service, one order remains from the single payment, and the member has no device
  // left.
  expect(await page.evaluate(() => window.desktopAPI.listChannels())).toEqual([]);
  expect(service.orders.size).toBe(1);
  expect(member.devices).toEqual([]);
});

test("somebody who registers without an invitation gets the team's models with a code, and orders only once", async ({
  startRiziro,
}) => {
  const { service, options } = await startService();
  const page = await (await startRiziro(options)).mainWindow();
  await openSettings(page, "账号");
  await page.getByRole("button", { name: "登录或注册" }).click();
  const form = page.getByRole("dialog", { name: "团队账号" });
  // The same word is on more than one element of the dialog: the first one opens the registration,
  // and the last button sends it.
  await form.getByText("注册", { exact: true }).first().click();
  await form.getByLabel("邮箱", { exact: true }).fill("new@team.test");
  await form.getByLabel("密码", { exact: true }).fill("secret-2");
  await form.getByLabel("显示名称").fill("小新");
  await form.getByRole("button", { name: "发送验证码" }).click();
  await form.getByLabel("邮箱验证码").fill(EMAIL_CODE);
  await form.getByRole("button", { name: "验证", exact: true }).click();
  await form.getByText("已验证").waitFor();
  await form.getByRole("button", { name: "注册" }).last().click();
  await page.getByText("可前往「立即订阅」兑换套餐码").waitFor();

  await page.getByRole("option", { name: "立即订阅" }).click();
  await page.getByPlaceholder("输入兑换码").fill(PLAN_CODE);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "续订 Standard" }).waitFor();
  // Redeeming the code is confirmed before the models have necessarily arrived, so this waits
  // until exactly one channel is listed.
  await until("the team's models are there", () =>
    page.evaluate(async () => (await window.desktopAPI.listChannels({ localOnly: true })).length === 1),
  );

  // With the plan came more settings, and the list has moved.
  await isRead(page);
  // Locators are looked up anew at each use, so these two serve both rounds of the loop although
  // the pages change in between.
  const credits = page.getByRole("option", { name: "我的积分" });
  const order = page.getByRole("region", { name: "待支付订单" });
  // The first round creates an order and leaves it unpaid by going to another page. In the second,
  // the same button must offer to continue with that order, so the service still counts one and
  // not two.
  for (const isFirst of [true, false]) {
    await credits.click();
    await page.getByRole("button", { name: "充值", exact: true }).click();
    if (!isFirst) await page.getByRole("button", { name: "继续支付" }).click();
    await order.waitFor();
    await page.getByRole("option", { name: "账号" }).click();
  }
  expect(service.orders.size).toBe(1);
});

/**
 * Waits until the button is gone from the document, so that the next click goes to the window and
 * not to a dialog that is still closing.
 */
async function closeSettings(page: Page): Promise<void> {
  await page.getByRole("button", { name: "关闭设置" }).click();
  await page.getByRole("button", { name: "关闭设置" }).waitFor({ state: "detached" });
}
