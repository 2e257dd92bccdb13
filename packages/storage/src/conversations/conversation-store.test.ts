/*
 * Runs the conversation store against a real folder that is made before each test and removed
 * after it. `store` stays open through a test and may answer from memory, while `open()` builds
 * another store over the same folder, whose answers must come from the disk. `conversation` fills
 * a new conversation with one chain of messages, and `texts` turns a branch into a short string to
 * compare. Where the stored form itself matters, tests read or write the logs and the index
 * directly. Only the deletion of attachments is replaced, by spies.
 */
import { existsSync, mkdtempSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { ConversationMessage } from "@riziro/shared/conversations";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { writeBlob } from "../blobs";
import { layoutOf } from "../root";
import { createConversationStore, type ConversationStore, type ConversationStorePorts } from ".";

let root: string;
let store: ConversationStore;
/**
 * Shared by all tests, so recorded calls must be cleared after each one, or a later check of
 * `mock.calls` would see them.
 */
const ports = {
  deleteAttachment: vi.fn<(path: string) => void>(),
  deleteConversationAttachments: vi.fn<(id: string) => void>(),
};

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-chats-"));
  store = open();
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  // Gives back the real console and `Date.now`; the reset after it clears what the two port spies
  // recorded.
  vi.restoreAllMocks();
  vi.resetAllMocks();
  rmSync(root, { recursive: true, force: true });
});

/** As after a restart: nothing is known but what lies on the disk. */
function open(more: Partial<ConversationStorePorts> = {}) {
  // `more` is spread last, so it wins over both the layout and the spies.
  return createConversationStore({ ...layoutOf(root), ...ports, ...more });
}

const logPath = (id: string) => join(root, "conversations", `${id}.jsonl`);
const texts = (messages: readonly ConversationMessage[]) => messages.map(({ content }) => content).join(" ");

/** A conversation in which every message follows the one before it. */
function conversation(...contents: string[]) {
  const { id } = store.createConversation();
  // Without a `parentId`, each message hangs on the end of the shown branch, so the calls must run
  // in order. Roles alternate, beginning with the user.
  const messages = contents.map((content, index) =>
    store.appendBranchTail(id, { role: index % 2 ? "assistant" : "user", content }),
  );
  return { id, messages, ids: messages.map((message) => message.id) };
}

test("a long branch is read from its end in pages, each with the other versions of its messages", () => {
  const store = open();
  const { id } = store.createConversation();
  const add = (content: string, parentId?: string) => store.appendBranchTail(id, { role: "user", content, parentId });
  const [first, second] = [add("a"), add("b")];
  // More than is searched at first lies between two versions.
  const other = add("c".repeat(40_000));
  // Names "b" as its parent, just as the long message has it, so the two are versions of one
  // another and the shown branch becomes a b C d.
  const chosen = add("C", second.id);
  add("d");

  // The first look at the log takes its last 16 KiB, which hold "C" and "d" but begin inside the
  // line of 40,000 characters. The older version must be found all the same, or `versions` would
  // lack `other.id`.
  const newest = open().getRecentMessages(id, 2);
  expect(texts(newest.messages)).toBe("C d");
  expect(newest).toMatchObject({ hasMore: true, versions: { [chosen.id]: [other.id, chosen.id] } });
  // With a message id as third argument the page ends just before that message, and `total` counts
  // only what lies in front of it: "a" and "b".
  expect(open().getRecentMessages(id, 5, chosen.id)).toEqual({ messages: [first, second], total: 2, hasMore: false });
});

test("what is written is there after a restart, and every message was one more line", () => {
  const { id, messages } = conversation("问", "答");
  const before = readFileSync(logPath(id), "utf8");
  store.appendBranchTail(id, { role: "user", content: "再问", attachments: [] });
  // The old content must be an exact prefix of the new one: an append may not rewrite earlier
  // lines.
  expect(readFileSync(logPath(id), "utf8").startsWith(before)).toBe(true);

  const reopened = open();
  expect(reopened.getConversationBranch(id)).toMatchObject([
    ...messages,
    { content: "再问", parentId: messages[1]!.id },
  ]);
  expect(reopened.getRecentMessages(id, 2)).toMatchObject({
    messages: [{ content: "答" }, { content: "再问" }],
    total: 3,
    hasMore: true,
  });
  expect(reopened.listConversations()).toMatchObject([{ id, title: "新对话" }]);
});

test("an edited question begins a branch; switching, reading and the tree follow it", async () => {
  const { id, ids } = conversation("a", "b", "c", "d");
  // The fork takes the place of "c", not a place below it: it gets the parent of "c", which is
  // "b", and the shown branch ends with it.
  const fork = store.forkBranchAt(id, ids[2]!, { role: "user", content: "C", attachments: undefined });
  expect(fork.parentId).toBe(ids[1]);
  expect(texts(open().getConversationBranch(id))).toBe("a b C");
  expect(texts(open().getRecentMessages(id, 2).messages)).toBe("b C");

  // Another reply to the first question becomes a branch of its own.
  store.appendBranchTail(id, { role: "assistant", content: "B", parentId: ids[0] });
  expect(texts(store.getConversationBranch(id))).toBe("a B");
  expect(store.getBranchTree(id)).toMatchObject({ rootIds: [ids[0]], activePath: [ids[0], expect.any(String)] });

  // A path may stop before a leaf: "d" still hangs on "c" but is not shown.
  store.setActivePath(id, ids.slice(0, 3));
  expect(texts(await open().getConversationBranchFull(id))).toBe("a b c");
  // "c" has "b" as its parent, so a path that leaps from "a" to "c" is refused.
  expect(() => store.setActivePath(id, [ids[0]!, ids[2]!])).toThrow("activePath 链不连续");
  expect(() => store.forkBranchAt(id, "gone", { role: "user", content: "", attachments: [] })).toThrow(
    "找不到 anchor 消息: gone",
  );
  // This answers the messages of all branches in the order of the log, whichever branch is shown.
  expect(texts(store.getConversationMessages(id))).toBe("a b c d C B");
});

test("deleting takes the subtree along, repairs the branch and keeps attachments that others name", async () => {
  const { id, ids } = conversation("a", "b");
  const file = (localPath: string) => ({ id: localPath, filename: localPath, mediaType: "", localPath, size: 1 });
  store.appendBranchTail(id, { role: "user", content: "c", attachments: [file("shared"), file("own")] });
  store.appendBranchTail(id, { role: "assistant", content: "d" });
  // "A" becomes a second root beside "a" and names "shared" too. The fork also switches the shown
  // branch, so the path is set back to a b c d before anything is deleted.
  store.forkBranchAt(id, ids[0]!, { role: "user", content: "A", attachments: [file("shared")] });
  store.setActivePath(
    id,
    store
      .getConversationMessages(id)
      .slice(0, 4)
      .map((message) => message.id),
  );

  // Deleting "c" takes "d" with it, and the branch now ends at "b". Only "own" is given to the
  // port, since "A" still names "shared".
  expect(texts(await store.deleteMessageFromTree(id, store.getConversationMessages(id)[2]!.id))).toBe("a b");
  expect(ports.deleteAttachment.mock.calls).toEqual([["own"]]);
  expect(texts(store.appendBranchTail(id, { role: "user", content: "e" }) && store.getConversationBranch(id))).toBe(
    "a b e",
  );
  // With "a" go "b" and "e", the whole shown branch, so the other root is shown instead. An
  // unknown id then removes nothing and answers the present branch.
  expect(texts(await store.deleteMessageFromTree(id, ids[0]!))).toBe("A");
  expect(texts(await store.deleteMessageFromTree(id, "gone"))).toBe("A");
  expect(await store.deleteMessageFromTree(id, store.getBranchTree(id).rootIds[0]!)).toEqual([]);
  expect(open().getRecentMessages(id, 9)).toEqual({ messages: [], total: 0, hasMore: false });
  expect(readFileSync(logPath(id), "utf8")).toBe("");
});

test("a message that is written while a removal reads the log calls it off, and two removals take turns", async () => {
  const { id, ids } = conversation("a", "b", "c");
  const removal = store.deleteMessageFromTree(id, ids[1]!);
  // Lets the removal start and reach a point where it waits. The append then changes the file, and
  // the removal must fail as a whole instead of dropping "b" and "c" from under the new "d".
  await setImmediate();
  store.appendBranchTail(id, { role: "assistant", content: "d" });
  await expect(removal).rejects.toThrow("请再试一次");
  expect(texts(open().getConversationBranch(id))).toBe("a b c d");
  // Both start at once, yet the second does not fail over the change made by the first: removing
  // "c" also takes "d" and leaves a b, then removing "b" leaves a.
  const answers = await Promise.all([2, 1].map((place) => store.deleteMessageFromTree(id, ids[place]!)));
  expect(answers.map(texts)).toEqual(["a b", "a"]);
});

test("what an earlier version cut off from a conversation can still be found, and goes with it", async () => {
  const { id } = conversation("第一问", "第一答");
  const wrong = { id: "wrong", role: "user", content: "写错的问题", createdAt: 1, parentId: null };
  // One line of the discarded log holds a whole segment of messages; a hit in it carries the
  // segment's `entryId` as `segmentEntryId`.
  const segment = { entryId: "e", discardedAt: 1, reason: "truncated", segment: [wrong] };
  mkdirSync(join(root, "conversations/discarded"), { recursive: true });
  writeFileSync(join(root, "conversations/discarded", `${id}.jsonl`), `${JSON.stringify(segment)}\n`);
  expect(await store.searchConversationMessages("写错")).toMatchObject([
    { messageId: "wrong", version: { source: "discarded" }, segmentEntryId: "e" },
  ]);
  store.deleteConversation(id);
  expect(readdirSync(join(root, "conversations"), { recursive: true })).toEqual(["discarded"]);
  expect(ports.deleteConversationAttachments).toHaveBeenCalledWith(id);
  // A reply that arrives after the deletion must not create the log anew, which the next check
  // confirms.
  expect(() => store.appendBranchTail(id, { role: "assistant", content: "late" })).toThrow("对话不存在");
  expect(existsSync(logPath(id))).toBe(false);
});

test("a search finds Chinese and Latin text on every branch", async () => {
  // The quotes and the line break are escaped in the JSON of the log, so the query `"好"\n就` below
  // finds them only if the search allows for that.
  const { id, ids } = conversation("帮我写 Weekly Report 周报 für ÉCOLE", '他说 "好"\n就走了');
  store.forkBranchAt(id, ids[0]!, { role: "user", content: `${"长".repeat(500)}周报`, attachments: [] });
  store.updateConversationMeta(id, { archived: true });
  const find = async (query: string) => (await open().searchConversationMessages(query)).map((hit) => hit.messageId);

  expect(await find("周报")).toEqual([ids[0], expect.any(String)]);
  // Words that stand apart, in another order.
  expect(await find("周报 weekly")).toEqual([ids[0]]);
  expect(await find("weekly REPORT")).toEqual([ids[0]]);
  expect(await find('"好"\n就')).toEqual([ids[1]]);
  expect(await find("Für école")).toEqual([ids[0]]);
  // A single character finds nothing, though both versions of the question contain it. `parentId`
  // is a key in the log and not text of a message, so it gives no hit either.
  expect(await find("周")).toEqual([]);
  expect(await find("parentId")).toEqual([]);
  const [hit] = await store.searchConversationMessages("REPORT");
  expect(hit).toMatchObject({ conversationId: id, archived: true, version: { source: "current" }, matchLength: 6 });
  // The offsets count within the snippet, which keeps the spelling of the message, not that of the
  // query.
  expect(hit!.snippet.slice(hit!.matchStart, hit!.matchStart + 6)).toBe("Report");
});

test("a search begins with what was used last, and no conversation takes the places of the others", async () => {
  const ids = Array.from({ length: 31 }, (_, day) => {
    const { id } = conversation("相同的话");
    store.updateConversationMeta(id, { updatedAt: day });
    return id;
  });
  const { id: long } = conversation(...Array.from({ length: 40 }, () => "相同的话"));
  const hits = await store.searchConversationMessages("相同");
  // 32 conversations match, but only 30 are answered: the long one, changed last, and days 30 down
  // to 2. Its 40 matching messages give just three hits.
  expect(hits.map(({ conversationId }) => conversationId)).toEqual([long, long, long, ...ids.reverse().slice(0, 29)]);
});

test("a line of another writer is read too, and its long text comes from its blob", async () => {
  const { id } = conversation("问");
  const text = "很长".repeat(1000);
  const { hash, bytes } = writeBlob(join(root, "blobs"), text);
  const reference = { path: "content", hash, bytes, chars: text.length };
  const message = {
    content: "很长",
    role: "user",
    id: "外来",
    parentId: null,
    createdAt: 5.5,
    _riziroBlobs: [reference],
  };
  // The other writer orders the keys differently, ends the line with CRLF and keeps only two
  // characters inline; the reference leads to the full 2,000.
  writeFileSync(logPath(id), `${JSON.stringify(message)}\r\n`);
  store.setActivePath(id, ["外来"]);
  expect(texts(store.getConversationBranch(id))).toBe("很长");
  expect(texts(await store.getConversationBranchFull(id))).toBe(text);
  // These five characters do not occur in the inline text, so the hit must come from the blob.
  expect(await store.searchConversationMessages("长很长很长")).toHaveLength(1);

  rmSync(join(root, "blobs"), { recursive: true });
  // A missing blob makes the full read fail; the short inline text is not passed off as the whole
  // message.
  await expect(store.getConversationBranchFull(id)).rejects.toThrow("Chat完整消息引用不可读取");
});

test("what was not used for long goes to the archive, and comes back when it is", () => {
  const [old, pinned, fresh] = ["旧", "置顶", "新"].map((title) => store.createConversation(title));
  store.updateConversationMeta(pinned!.id, { pinned: true });
  const now = Date.now();
  vi.spyOn(Date, "now").mockReturnValue(now + 8 * 86_400_000);
  // Changing the dividers counts as use at the mocked time, eight days on. Of the three, only "旧"
  // is then both unpinned and older than seven days, so the first run archives one and the second
  // none.
  store.updateContextDividers(fresh!.id, ["m"]);
  expect([store.autoArchiveConversations(7), store.autoArchiveConversations(7)]).toEqual([1, 0]);
  expect(
    open()
      .listConversations()
      .map(({ title }) => title),
  ).toEqual(["新", "置顶"]);
  // A new message brings the archived conversation back to the list. The same id a second time is
  // refused.
  store.appendMessage(old!.id, { id: "m", parentId: null, role: "user", content: "", createdAt: 1 });
  expect(open().listConversations()).toHaveLength(3);
  expect(() =>
    store.appendMessage(old!.id, { id: "m", parentId: null, role: "user", content: "", createdAt: 1 }),
  ).toThrow("追加消息失败");
});

test("another program finds the whole path of each branch, and how it goes on there counts here", async () => {
  const { id, ids } = conversation("问", "答");
  const edited = store.forkBranchAt(id, ids[0]!, { role: "user", content: "改问" });
  const index = join(root, "conversations.json");
  const stored = () => JSON.parse(readFileSync(index, "utf8")) as { conversations: Record<string, unknown>[] };
  await store.spellOutBranches();
  // The edited question replaced the first message, so it is a root and the whole path is its own
  // id.
  expect(stored().conversations[0]).toMatchObject({ activePath: [edited.id] });

  const reply = { id: "reply", parentId: edited.id, role: "assistant", content: "改答", createdAt: Date.now() };
  writeFileSync(logPath(id), `${readFileSync(logPath(id), "utf8")}${JSON.stringify(reply)}\n`);
  const [meta] = stored().conversations;
  // Both files change as another program would change them: a line more in the log, and a path in
  // the index that goes on to the reply. The index must keep version 1, as any other is refused.
  writeFileSync(index, JSON.stringify({ version: 1, conversations: [{ ...meta, activePath: [edited.id, "reply"] }] }));
  expect(texts(open().getConversationBranch(id))).toBe("改问 改答");
});
