/*
 * Checks the browser tools of an agent against a small shop that each test starts for itself. The
 * first test has an order placed under two runtimes, then compares what the shop recorded and
 * searches the places where a password could be left behind. The second scripts every tool call
 * and reads the results back from the stored messages by position, so the queue and the
 * destructuring have to change together. It ends in another workspace, where the same shop must
 * not know the customer.
 */
import { mkdirSync } from "node:fs";
import { expect, onTestFinished } from "vitest";
import { shopAccount } from "../tools/shop/account";
import { startShop } from "../tools/shop";
import { askAgent, reply, sessionInFront, storedAgentMessages } from "./frame/agent";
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
  // One of the two runs closes the session first, so the question is met both with the session in
  // front and without it.
  if (runtime === "pi") {
    // The page also reaches a person who has closed the session.
    await messagesOf(page, "user").getByText("购物").waitFor();
    await page.keyboard.press("Control+w");
    await page.getByRole("button", { name: "前往" }).click();
  }

  const question = page.getByRole("alertdialog").filter({ hasText: "确定订购普洱" });
  await question.waitFor();
  await question.getByRole("button", { name: "确定" }).click();
  // Being in the page is enough here; by default waitFor would also demand that the message is
  // visible.
  await messagesOf(page, "assistant").filter({ hasText: "办好了" }).waitFor({ state: "attached" });

  // Comparing the whole list also catches an order that was placed twice.
  expect(shop.orders).toEqual([{ customer: shopAccount.name, tea: "普洱", recipient: "王小明" }]);
  const state = await page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId);
  // The trace may tell that a password was typed and how long it was, but not what it was. The
  // checks below look for the password itself in the browser state, the stored messages and the
  // log.
  expect(state!.trace.map(({ summary }) => summary)).toContain("在 textbox「密码」 输入 7 个字符（已脱敏）");
  expect(JSON.stringify(state)).not.toContain(shopAccount.password);
  expect(JSON.stringify(storedAgentMessages(riziro, sessionId))).not.toContain(shopAccount.password);
  expect(riziro.log()).not.toContain(shopAccount.password);
});

test("an agent hears honestly what came of its clicks, and meets no login of another workspace", async ({
  startAgent,
}) => {
  const shop = await startShop();
  onTestFinished(shop.close);
  const { page, provider, sessionId, riziro } = await startAgent({
    permissionMode: "bypassPermissions",
    settings: { browserRiskAcknowledged: true },
  });
  // Gathers the tool results in stored order. A message whose content is a string or absent adds
  // nothing. Each result is turned into JSON text, so the expectations below search strings rather
  // than objects.
  const results = () =>
    storedAgentMessages(riziro, sessionId).flatMap((message) => {
      const content = (message as { message?: { content?: unknown } }).message?.content;
      const blocks = Array.isArray(content) ? (content as { type: string; content?: unknown }[]) : [];
      return blocks.filter(({ type }) => type === "tool_result").map((block) => JSON.stringify(block.content));
    });
  const use = (name: string, input: object) => reply({ call: name, with: input });
  // Stringified twice: the inner call makes the request body, the outer one turns that body into a
  // string literal inside the script.
  const signIn = `const answer = await fetch("/api/session", { method: "POST", body: ${JSON.stringify(JSON.stringify(shopAccount))} }); return answer.status`;
  // Puts three known elements in place of the shop's page: a button that does nothing, a button
  // whose own text grows with each click, and a search form. A click on the second leaves
  // something to see, a click on the first does not.
  const mark = `document.body.innerHTML = "<button>没有作用</button><button onclick='this.textContent += 1'>数一数</button><form action='/search'><input name='tea' aria-label='搜索'></form>"`;
  // A ref carries the number of the observation it came from. After the second BrowserObserve the
  // refs begin with r2, so the later click on r1-2 uses an outdated one, while r2-3 is the search
  // field.
  provider.play(
    use("BrowserNewTab", { url: shop.url }),
    use("BrowserExecuteJavaScript", { script: signIn }),
    use("BrowserExecuteJavaScript", { script: mark }),
    use("BrowserObserve", {}),
    use("BrowserClick", { ref: "r1-1" }),
    use("BrowserClick", { ref: "r1-1" }),
    use("BrowserClick", { ref: "r1-2" }),
    use("BrowserObserve", {}),
    use("BrowserClick", { ref: "r1-2" }),
    use("BrowserScreenshot", {}),
    use("BrowserFill", { ref: "r2-3", text: "puer" }),
    use("BrowserPress", { key: "Enter" }),
    reply({ say: "看完了" }),
  );
  await askAgent(page, "看看这个页面");
  // Positions follow the queue above, counted from 0: 1 is the sign-in, 4 and 5 are the two clicks
  // on the idle button, 6 is the counting button, 8 the outdated ref, 9 the screenshot and 11 the
  // Enter key.
  const [, signedIn, , , idle, repeated, counted, , old, picture, , searched] = results();
  expect(signedIn).toContain("200");
  expect(idle).toMatch(/status.*unknown/);
  expect(repeated).toContain("上一次点击已发送但结果未知");
  expect(counted).toMatch(/status.*verified/);
  expect(old).toContain("已失效");
  expect(picture).toContain("已截取当前页面");
  // Enter submits the form with GET, so the field named tea ends up in the address.
  expect(searched).toContain("/search?tea=puer");

  // The same steps serve both workspaces. Only the limit differs: where no greeting is expected
  // the wait runs out in full, so it is kept to 5 seconds.
  const isGreeted = (timeoutMs: number) => [
    use("BrowserNewTab", { url: shop.url }),
    use("BrowserWaitFor", { kind: "text", value: `你好，${shopAccount.name}`, timeoutMs }),
    reply({ say: "好" }),
  ];
  provider.play(...isGreeted(30_000));
  await askAgent(page, "还登录着吗？");
  expect(results().at(-1)).toMatch(/matched.*true/);
  const rootPath = `${riziro.home}/other`;
  mkdirSync(rootPath);
  const { workspace } = await page.evaluate((input) => window.desktopAPI.openProjectWorkspace(input), { rootPath });
  await page.locator("[data-riziro-navigation-item=project]").filter({ hasText: workspace.name }).click();
  await page.getByRole("button", { name: "新建会话", exact: true }).first().click();
  // Asking before the new session is in front would put the question to the old one, which is
  // still signed in.
  await expect.poll(() => sessionInFront(page)).not.toBe(sessionId);
  provider.play(...isGreeted(5_000));
  await askAgent(page, "这里呢？");
  // results() is tied to the first session, so this answer is taken from the last request to the
  // provider.
  const there = JSON.stringify(provider.requests.at(-1)!.body);
  // [^,}]* stays within one JSON field, so a false that belongs to a later field does not count.
  expect(there).toMatch(/matched[^,}]*false/);
});
