/*
 * Checks chats kept on a Core, first by one person in two windows, then by two apps that share the
 * Core. The first test builds two branches, leaves a reply unfinished and takes it over from a
 * second window. The second lets both apps begin an agent session and a chat, and compares the ids
 * in front.
 */
import { expect } from "vitest";
import { reply, sessionInFront, showAgents } from "./frame/agent";
import { act, ask, composerOf, messagesOf, replyHasEnded, send, shown } from "./frame/chat";
import { reachWithPointer } from "./frame/riziro";
import { test } from "./frame/test";

test("a chat on a Core has its branches as at home, and a reply under way is followed and stopped from a new window", async ({
  startAgent,
}) => {
  const { page, provider, riziro } = await startAgent({ onCore: true });
  await page.getByRole("button", { name: "Chat", exact: true }).click();
  await page.locator("[data-tab-id^='core-chat:'][data-active]").waitFor();
  await composerOf(page).waitFor();
  // The replies are used in order: two for the questions and the third for the resent one.
  provider.play(...["〈答一〉", "〈答二〉", "〈答改〉"].map((say) => reply({ say })));
  await ask(page, "〈问一〉");
  await ask(page, "〈问二〉");

  await act(page, "问一", "编辑后重发");
  await page.getByPlaceholder("编辑消息...").fill("〈问改〉");
  await page.keyboard.press("Enter");
  await expect.poll(() => shown(page)).toEqual(["问改", "答改"]);
  await replyHasEnded(page);
  // Editing the first question starts a branch without the second question, so only two messages
  // are shown. The version before it brings all four back.
  await act(page, "问改", "上一个版本");
  await expect.poll(() => shown(page)).toEqual(["问一", "答一", "问二", "答二"]);

  // After its first words this reply stays silent and does not end by itself, so the second window
  // has something to follow and to stop.
  provider.play({ steps: [{ say: "〈写到一半" }, "silence"] });
  await send(page, "〈写长一点〉");
  await messagesOf(page, "assistant").filter({ hasText: "写到一半" }).waitFor();
  await page.evaluate(
    (id) => window.desktopAPI.openTabInNewWindow({ id, type: "chat", sessionId: id, title: "聊聊" }),
    await sessionInFront(page),
  );
  await expect.poll(() => riziro.windows().length).toBe(2);
  const beside = riziro.windows().find((each) => each !== page)!;
  await messagesOf(beside, "assistant").filter({ hasText: "写到一半" }).waitFor();
  await reachWithPointer(beside);
  await beside.getByRole("button", { name: /^停止/ }).click();
  await replyHasEnded(beside);
  // Changing the branch here shows that the new window knows the older versions too, and that the
  // chat is usable after the stop.
  await act(beside, "问一", "下一个版本");
  await expect.poll(() => shown(beside)).toEqual(["问改", "答改"]);
});

test("colleagues who begin something new on one Core do not meet in it", async ({ startAgent, startRiziro }) => {
  const { page, core } = await startAgent({ onCore: true });
  const other = await startRiziro({ environment: core!.environment });
  const colleague = await other.mainWindow();
  await core!.select(colleague);
  await showAgents(colleague);
  const inFront = () => Promise.all([page, colleague].map(sessionInFront));
  // Without this wait the ids could differ merely because the colleague's window still showed a
  // session from home.
  await expect.poll(() => sessionInFront(colleague)).toMatch(/^core:/);
  const [own, hers] = await inFront();
  expect(hers).not.toBe(own);

  for (const each of [page, colleague]) {
    await each.getByRole("button", { name: "Chat", exact: true }).click();
    await each.locator("[data-tab-id^='core-chat:'][data-active]").waitFor();
  }
  // A set drops duplicates, so the size is 2 only if the two chats differ; one shared chat would
  // give 1.
  expect(new Set(await inFront()).size).toBe(2);

  // Nor do they find each other's in the list.
  await colleague.reload();
  await composerOf(colleague).waitFor();
  // The Core does hand over both chats, so the single entry in the navigation is a choice of the
  // list and not a lack of data.
  expect(await colleague.evaluate(async () => (await window.desktopAPI.listConversations()).length)).toBe(2);
  await expect.poll(() => colleague.locator("[data-riziro-navigation-item=session]").count()).toBe(1);
});
