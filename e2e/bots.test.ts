/*
 * Drives the remote connection settings end to end against messenger services that the tests start
 * themselves. The service addresses reach the app through its environment, so the services have to
 * run before startAgent is called. From there the tests switch between two sides: clicks in the
 * window, and messages or scans on the service. Answers come back in their own time and are polled
 * for on the service, and a scripted agent reply is queued before the message that calls for it is
 * written.
 */
import { messagesOf } from "./frame/chat";
import { expect } from "vitest";
import { startDingTalkService } from "../tools/dingtalk-service";
import { startFeishuService } from "../tools/feishu-service";
import { pngOf } from "../tools/sample-files/png";
import { addressesFile } from "../tools/testing/addresses-file";
import { startWeChatService } from "../tools/wechat-service";
import { reply } from "./frame/agent";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

test("a person connects a bot, lets somebody in, and reads here what was done for them", async ({
  startAgent,
  onTestFinished,
}) => {
  // The form further down has to match these values: "wrong" is refused, and the secret given here
  // connects.
  const dingtalk = await startDingTalkService({ clientId: "ding-app", clientSecret: "ding-secret-0123456789" });
  const wechat = await startWeChatService();
  onTestFinished(() => dingtalk.close());
  onTestFinished(() => wechat.close());
  const { page, provider } = await startAgent({
    environment: { RIZIRO_ADDRESSES: addressesFile({ messengers: { dingtalk: dingtalk.url, wechat: wechat.url } }) },
  });
  await openSettings(page, "远程连接");
  await page.getByRole("button", { name: "微信" }).click();
  await page.getByRole("button", { name: "扫码登录" }).click();
  // Leaving the first scan shows that an abandoned login connects nothing and does not stop a
  // second attempt.
  await page.getByRole("button", { name: "取消" }).click();
  await page.getByText("还没有登录微信").waitFor();
  await page.getByRole("button", { name: "扫码登录" }).click();
  await page.getByRole("img", { name: "微信登录二维码" }).waitFor();
  // Confirmed only once the new code is on screen, so that it counts for the second login and not
  // for the cancelled one.
  wechat.setCode("confirmed");
  await page.getByText("已连接 · 只有扫码的人可以使用").waitFor();
  wechat.write({ text: "/help" });
  // Until the first answer comes, at(-1) is undefined and the poll goes on. The test has queued no
  // agent reply so far, so the command has to be answered without one.
  await expect.poll(() => wechat.answersIn("wx-owner").at(-1)).toContain("Riziro 命令");

  await page.getByRole("button", { name: "钉钉" }).click();
  await page.getByRole("button", { name: "添加 Bot" }).click();
  const form = page.getByRole("dialog", { name: "添加钉钉 Bot" });
  await form.getByLabel("Client ID").fill("ding-app");
  await form.getByLabel("Client Secret", { exact: true }).fill("wrong");
  await form.getByRole("button", { name: "测试连接" }).click();
  await form.getByText("连接失败").waitFor();
  await form.getByLabel("Client Secret", { exact: true }).fill("ding-secret-0123456789");
  await form.getByRole("button", { name: "测试连接" }).click();
  await form.getByText("连接成功").waitFor();
  await form.getByRole("button", { name: "保存" }).click();
  // Valid credentials admit nobody by themselves; the list of people starts out empty.
  await page.getByText("已连接 · 还没有允许任何人使用").waitFor();

  await dingtalk.write({ text: "你好" });
  await page.getByText("staff-1 的昵称想使用「钉钉助手」").waitFor();
  // This means something only after the wait above, which proves that the message has arrived and
  // is being held back for a decision.
  expect(dingtalk.answers).toEqual([]);
  await page.getByRole("button", { name: "允许", exact: true }).click();
  await page.getByText("已连接 · staff-1 的昵称可以使用").waitFor();

  provider.play(reply({ say: "周报在桌上" }));
  // The picture is sent along for the last step, which looks for a preview button whose name
  // begins with "dingtalk-".
  await dingtalk.write({ text: "周报在哪里", pictures: [pngOf([200, 80, 40])] });
  await expect.poll(() => dingtalk.answersIn("cid-1").at(-1)).toBe("周报在桌上");
  await page.getByRole("button", { name: "刷新" }).click();
  await page.getByRole("button", { name: "解除绑定" }).waitFor();
  await page.getByRole("combobox", { name: "staff-1 的昵称会话" }).getByText("钉钉-钉钉助手会话").first().waitFor();
  // The next click goes to the session in the window itself, so the settings have to be out of the
  // way.
  await page.keyboard.press("Escape");
  await page.getByText("钉钉-钉钉助手会话").first().click();
  await messagesOf(page, "assistant").getByText("周报在桌上").waitFor();
  await page.getByRole("button", { name: /^预览 dingtalk-/ }).waitFor();
});

test("who scans a code has a bot, and sees its agent work in Feishu", async ({ startAgent, onTestFinished }) => {
  // No step below types this id or secret; the scan alone sets the bot up.
  const feishu = await startFeishuService({ appId: "cli_app", appSecret: "unused-0123456789" });
  onTestFinished(() => feishu.close());
  const { page, provider } = await startAgent({
    environment: { RIZIRO_ADDRESSES: addressesFile({ messengers: { feishu: feishu.url } }) },
  });
  await openSettings(page, "远程连接");
  await page.getByRole("button", { name: "飞书" }).click();
  await page.getByRole("button", { name: "扫码创建飞书 Bot" }).click();
  const dialog = page.getByRole("dialog", { name: "扫码创建飞书 Bot" });
  await dialog.getByRole("img", { name: "飞书扫码注册二维码" }).waitFor();
  feishu.scan("ou_1");
  await dialog.getByText("应用创建成功").waitFor();
  // Looked up in the footer, so that another close button in the dialog cannot make the match
  // ambiguous.
  await dialog.getByRole("contentinfo").getByRole("button", { name: "关闭" }).click();
  await page.getByText("已连接，可以开始使用").waitFor();

  provider.play(reply({ say: "周报在桌上" }));
  await feishu.write({ text: "周报在哪里" });
  // The reply text follows a notice that the agent has finished, so equality would fail here.
  // [\s\S]* also crosses line breaks, which a plain dot would not.
  await expect.poll(() => feishu.answersIn("oc_direct").at(-1)).toMatch(/Agent 已完成[\s\S]*周报在桌上/);
  await page.getByRole("button", { name: "绑定管理" }).click();
  await page.getByRole("button", { name: "解除ou_1 的名字绑定" }).waitFor();
});
