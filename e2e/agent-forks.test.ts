import type { Locator } from "playwright-core";
import { expect } from "vitest";
import { askAgent, reply, sessionInFront, turnHasEnded } from "./frame/agent";
import { messagesOf } from "./frame/chat";
import { test } from "./frame/test";

test("a branch explores from a reply and is brought back, and a long session hands off", async ({ startAgent }) => {
  const { page, provider, sessionId } = await startAgent({ settings: { handoffSuggestTurnCount: 2 } });
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const lastAsked = () => JSON.stringify(provider.requests.findLast(({ body }) => "tools" in Object(body))!.body);
  provider.play(reply({ say: "先看收入" }), reply({ say: "再看成本" }), reply({ say: "收入涨了一成" }));
  await askAgent(page, "问一");
  await askAgent(page, "问二");

  await messagesOf(page, "assistant").first().getByText("先看收入").hover();
  await button("探索").click();
  await page.getByText("· 先看收入").waitFor();
  // It stands beside its main line.
  const [mainLine, branch] = [0, 1].map((place) => page.locator("[data-agent-session-id]").nth(place));
  expect(await mainLine!.getAttribute("data-agent-session-id")).toBe(sessionId);
  const composerIn = (session: Locator) => session.getByRole("textbox", { name: "消息", exact: true });
  await button("把探索结论带回主线").click();
  await page.getByText("探索分支还没有可带回的 Agent 结论").waitFor();
  await composerIn(branch!).getByText("先看收入").waitFor();
  await composerIn(branch!).press("End");
  await page.keyboard.type("问三");
  await composerIn(branch!).press("Enter");
  await branch!.getByText("收入涨了一成").waitFor();
  await branch!.getByRole("button", { name: "停止" }).waitFor({ state: "detached" });
  expect(lastAsked()).toMatch(/先看收入(?!.*再看成本).*先看收入.*问三/);
  await button("把探索结论带回主线").click();
  await button("前往主线").click();
  await button("打开 1 个探索分支").waitFor();

  provider.play(reply({ say: "已读分支" }), reply({ say: "## 目标\n写完季报" }), reply({ say: "我已接手" }));
  await composerIn(mainLine!).press("Enter");
  await page.getByText("已读分支").waitFor();
  await turnHasEnded(page);
  expect(lastAsked()).toContain("<exploration_delta");

  await mainLine!.getByText("已经聊了 3 轮").waitFor();
  await mainLine!.getByRole("button", { name: "新开会话", exact: true }).click();
  await page.getByText("我已接手").waitFor();
  expect(await sessionInFront(page)).not.toBe(sessionId);
  expect(lastAsked()).toMatch(/已从上一个会话交接过来，交接文档：.*agent-handoffs/);
  expect(lastAsked()).not.toContain("先看收入");
});
