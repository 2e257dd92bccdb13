import { expect, onTestFinished } from "vitest";
import { startShop } from "../tools/shop";
import { storedAgentMessages } from "./frame/agent";
import { messagesOf, send } from "./frame/chat";
import { test } from "./frame/test";

test.for(["pi", "claude"] as const)("an agent shops with the person (%s)", async (runtime, { startAgent }) => {
  const shop = await startShop();
  onTestFinished(shop.close);
  const { page, sessionId, riziro } = await startAgent({
    runtime,
    permissionMode: "bypassPermissions",
    settings: { browserRiskAcknowledged: true },
  });
  await send(page, `购物 ${shop.url}`);
  const state = () => page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId);
  await expect.poll(async () => (await state())?.tabs[0]?.dialog?.message, { timeout: 60_000 }).toContain("普洱");
  const { tabs } = (await state())!;
  const [{ tabId, dialog }] = tabs as [(typeof tabs)[number]];
  const guests = await page.evaluate(() => window.desktopAPI.getBrowserGuests());
  await page.evaluate(
    (pages) => window.desktopAPI.setBrowserGuestVisibility(pages),
    guests.map((guest) => ({ ...guest, visible: true })),
  );
  await page.evaluate((answer) => window.desktopAPI.respondBrowserDialog(answer), {
    ...{ sessionId, tabId, dialogId: dialog!.id, accept: true },
  });
  await messagesOf(page, "assistant").filter({ hasText: "办好了" }).waitFor();
  for (const message of storedAgentMessages(riziro, sessionId)) {
    const content = (message as { message?: { content?: unknown } }).message?.content;
    if (Array.isArray(content)) console.log(`## ${JSON.stringify(content).slice(0, 2500)}`);
  }
  expect(shop.orders).toEqual([{ customer: "小李", tea: "普洱", recipient: "王小明" }]);
});
