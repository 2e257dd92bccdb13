import { expect, onTestFinished } from "vitest";
import { shopAccount } from "../tools/shop/account";
import { startShop } from "../tools/shop";
import { storedAgentMessages } from "./frame/agent";
import { messagesOf, send } from "./frame/chat";
import { test } from "./frame/test";

test.for(["pi", "claude"] as const)("an agent shops, and the person confirms (%s)", async (runtime, { startAgent }) => {
  const shop = await startShop();
  onTestFinished(shop.close);
  const { page, sessionId, riziro } = await startAgent({
    runtime,
    permissionMode: "bypassPermissions",
    settings: { browserRiskAcknowledged: true },
  });
  await send(page, `购物 ${shop.url}`);

  const question = page.getByRole("alertdialog").filter({ hasText: "确定订购普洱" });
  await question.waitFor({ timeout: 60_000 });
  await page.screenshot({ path: "/tmp/p/agent-2.png" });
  await question.getByRole("button", { name: "确定" }).click();
  await messagesOf(page, "assistant").filter({ hasText: "办好了" }).waitFor({ state: "attached" });
  await page.screenshot({ path: "/tmp/p/agent-3.png" });

  expect(shop.orders).toEqual([{ customer: shopAccount.name, tea: "普洱", recipient: "王小明" }]);
  const state = await page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId);
  expect(state!.trace.map(({ summary }) => summary)).toContain("在 textbox「密码」 输入 7 个字符（已脱敏）");
  expect(JSON.stringify(state)).not.toContain(shopAccount.password);
  expect(riziro.log()).not.toContain(shopAccount.password);
  void storedAgentMessages;
});
