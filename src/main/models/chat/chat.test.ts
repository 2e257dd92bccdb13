/*
 * Runs the everyday requests on conversations against a chat started for each test: creating,
 * naming, pinning, archiving, searching, paging and deleting. `openPage` starts the chat and notes
 * how to end it, and `afterEach` works through those notes. Some steps go straight to the
 * conversation store, to fix times or to add messages without asking a model, and such steps send
 * no news of a changed list.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { startTestChat } from "./test-chat";

const releases: (() => Promise<void>)[] = [];
afterEach(async () => {
  // `splice(0)` empties the list while handing over its entries, so no chat is ended a second time
  // after the next test.
  for (const release of releases.splice(0)) await release();
});

async function openPage(isAway = false) {
  const chat = await startTestChat({ isAway });
  releases.push(chat.end);
  return chat;
}

test("a person creates, names, pins, archives, finds and deletes conversations", async () => {
  const { page, listChanged, conversations, layout } = await openPage();
  const older = await page.call("chat:create-conversation", undefined, "model", "channel");
  const newer = await page.call("chat:create-conversation");
  expect(older).toMatchObject({ title: "新对话", modelId: "model", channelId: "channel" });
  // Fixed times make the order certain, and they show below that pinning, archiving and naming
  // leave `updatedAt` alone.
  conversations.updateConversationMeta(older.id, { updatedAt: 1000 });
  conversations.updateConversationMeta(newer.id, { updatedAt: 2000 });
  const titles = async (all?: boolean) => (await page.call("chat:list-conversations", all)).map(({ title }) => title);

  // The title is trimmed and its line break becomes a space: `周报 草稿`.
  await page.call("chat:update-title", older.id, "  周报\n草稿 ");
  expect(await page.call("chat:toggle-pin", older.id)).toMatchObject({ pinned: true, updatedAt: 1000 });
  // The pinned conversation is still second: the list follows the time, and pinning does not move
  // it.
  expect(await titles()).toEqual(["新对话", "周报 草稿"]);

  // Two calls archive it and bring it back. The call after the loop archives it once more for the
  // list checks.
  for (const archived of [true, false]) {
    expect(await page.call("chat:toggle-archive", older.id)).toMatchObject({ archived, updatedAt: 1000 });
  }
  await page.call("chat:toggle-archive", older.id);
  expect(await titles()).toEqual(["新对话"]);
  expect(await titles(true)).toEqual(["新对话", "周报 草稿"]);
  // Naming also brings the conversation out of the archive, although the handler passes on just
  // the title and the time of naming.
  expect(await page.call("chat:update-title", older.id, "周报")).toMatchObject({ archived: false, updatedAt: 1000 });
  expect(await titles()).toEqual(["新对话", "周报"]);

  conversations.appendBranchTail(older.id, { role: "user", content: "上周完成了哪些事？" });
  expect(await page.call("chat:search-messages", " 哪些事 ")).toMatchObject([{ conversationId: older.id }]);

  const attachments = join(layout.attachmentsDir, older.id);
  mkdirSync(attachments, { recursive: true });
  writeFileSync(join(attachments, "a.png"), "");
  await page.call("chat:delete-conversation", older.id);
  expect(await titles(true)).toEqual(["新对话"]);
  expect(existsSync(attachments)).toBe(false);
  expect(existsSync(layout.attachmentsDir)).toBe(true);
  // Two creations, two titles, one pin, three archive calls and one deletion make nine. Listing,
  // searching and the direct calls to the store add nothing.
  expect(listChanged).toHaveBeenCalledTimes(9);
});

test("a conversation is read along its active branch, the newest page first", async () => {
  const { page, conversations } = await openPage();
  const { id } = await page.call("chat:create-conversation");
  const [first] = ["一", "二", "三"].map((content) => conversations.appendBranchTail(id, { role: "user", content }));
  const texts = (messages: { content: string }[]) => messages.map(({ content }) => content);

  // A limit of 2 picks the newest two of three messages but hands them over in reading order.
  const newest = await page.call("chat:get-recent-messages", id, 2);
  expect(newest).toMatchObject({ total: 3, hasMore: true });
  expect(texts(newest.messages)).toEqual(["二", "三"]);

  // The fork stands beside the first message, not after it. The active branch is therefore this
  // one message, while the store keeps all four.
  conversations.forkBranchAt(id, first!.id, { role: "user", content: "另一个开头" });
  expect(texts(await page.call("chat:get-branch", id))).toEqual(["另一个开头"]);
  expect(texts(conversations.getConversationMessages(id))).toEqual(["一", "二", "三", "另一个开头"]);
  expect(await page.call("chat:get-message-content", id, first!.id)).toBe("一");
});

test.each([
  ["chat:update-title", ["gone", "名字"], "对话不存在: gone"],
  ["chat:get-recent-messages", ["gone", 10], "对话不存在: gone"],
  ["chat:delete-conversation", ["../settings"], "对话 ID"],
  ["chat:create-conversation", ["   "], "标题不能为空"],
  ["chat:create-conversation", ["长".repeat(301)], "标题不能超过 300 个字"],
] as const)("%s %j is refused", async (name, args, refusal) => {
  const { page } = await openPage();
  // The cast is needed because names and arguments from the table no longer match pair by pair for
  // the type checker.
  await expect((page.call as (...sent: unknown[]) => Promise<unknown>)(name, ...args)).rejects.toThrow(refusal);
});

test("while a Core owns the conversations nothing is written", async () => {
  const { page, layout } = await openPage(true);
  await expect(page.call("chat:create-conversation")).rejects.toThrow("Core 已接管 Chat 业务数据");
  // The index file is missing, so the refusal came before the store wrote anything.
  expect(existsSync(layout.conversationsIndexPath)).toBe(false);
});
