/*
 * Runs the conversation store on a real temporary directory. Tests write the list and the logs by
 * hand, torn, outdated or from another version, and check what the store then shows, refuses or
 * leaves on the disk. A second open() on the same directory knows only what was written, so it
 * tells a stored change from one that merely lives in memory. Where a refusal must not touch the
 * data, files() is compared before and after. The root is replaced for every test, so the helpers
 * work only inside one.
 */
import { randomUUID } from "node:crypto";
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ConversationMessage } from "@riziro/shared/conversations";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { knowsLinks } from "../../../../tools/testing/wine";
import { refuseIn } from "../files";
import { createRootOwnership, layoutOf } from "../root";
import { createConversationStore, type ConversationStorePorts } from ".";

let root: string;
let indexPath: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-chats-"));
  indexPath = join(root, "conversations.json");
  // storeLog writes straight into this directory, and writeFileSync does not create missing
  // parents.
  mkdirSync(join(root, "conversations"));
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true, force: true });
});

/** As after a restart: nothing is known but what lies on the disk. */
function open(more: Partial<ConversationStorePorts> = {}) {
  // The attachment ports do nothing unless a test passes its own, which win because they are
  // spread last.
  const attachments = { deleteAttachment: () => {}, deleteConversationAttachments: () => {} };
  return createConversationStore({ ...layoutOf(root), ...attachments, ...more });
}

function files(): Record<string, string> {
  // The result is keyed by the bare name, so two files of one name in different directories would
  // hide each other. Empty directories do not show up at all.
  const entries = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return Object.fromEntries(
    entries.map(({ parentPath, name }) => [name, readFileSync(join(parentPath, name), "utf8")]),
  );
}

const logPath = (id: string) => join(root, "conversations", `${id}.jsonl`);
const texts = (messages: readonly ConversationMessage[]) => messages.map(({ content }) => content).join(" ");
/**
 * The times 1 and 2 cannot be mistaken for those of a real file, so a record kept from a list
 * differs from one made out of a log. The id is no UUID: rebuilding accepts it,
 * listMissingConversations would pass over it.
 */
const record = { id: "chat", title: "标题", createdAt: 1, updatedAt: 2 };
const index = (...conversations: object[]) => JSON.stringify({ version: 1, conversations });

/** "ab": the message b hangs under a; "-a": a is a root. The text of a message is its id. */
const line = ([parent, id]: string, more: object = {}) =>
  JSON.stringify({ id, parentId: parent === "-" ? null : parent, role: "user", createdAt: 1, content: id, ...more });

/**
 * What is given as `more` goes into the list's record, not into the messages. Each line gets its
 * line end here, even a damaged one; a test that needs a line without its end writes the log
 * itself.
 */
function storeLog(lines: string[], more: object = {}) {
  writeFileSync(indexPath, index({ ...record, ...more }));
  writeFileSync(logPath("chat"), lines.map((text) => `${text}\n`).join(""));
}

// In the chain a to e a lost line leaves its child with an unknown parent: without c, d still
// names c, yet is shown after b. The fourth row keeps the head and the closing brace and breaks
// only the text, as \x is no JSON escape. The fifth cuts e before its createdAt, so it cannot be
// placed either.
test.each([
  ["a line became something else", (lines: string[]) => lines.with(2, "\u0001\u0002garbage"), "a b d e"],
  ["two lines in a row did", (lines: string[]) => lines.with(2, "{").with(3, "[]"), "a b e"],
  ["the first line did", (lines: string[]) => lines.with(0, "?"), "b c d e"],
  ["only the text of a line did", (lines: string[]) => lines.with(2, lines[2]!.replace('"c"}', '"c\\x"}')), "a b d e"],
  ["the last line was cut off", (lines: string[]) => lines.with(4, lines[4]!.slice(0, 40)), "a b c d"],
])("%s: the conversation lacks that message and goes on", (_, damage, left) => {
  // The list goes on naming e as the end of five messages, also in the row where e can no longer
  // be read.
  storeLog(damage(["-a", "ab", "bc", "cd", "de"].map((link) => line(link))), {
    activeBranch: { tail: "e", length: 5 },
  });
  const store = open();
  expect(texts(store.getRecentMessages("chat", 50).messages)).toBe(left);
  store.appendBranchTail("chat", { role: "user", content: "neu" });
  expect(texts(open().getConversationBranch("chat"))).toBe(`${left} neu`);
});

test("a line without its end takes no other with it", () => {
  writeFileSync(indexPath, index({ ...record, activeBranch: { tail: "b", length: 2 } }));
  // The third line stops after 30 characters and has no line end. A message appended directly
  // behind it would become part of the same broken line and be lost with it.
  writeFileSync(logPath("chat"), `${line("-a")}\n${line("ab")}\n${line("bc").slice(0, 30)}`);
  open().appendBranchTail("chat", { role: "user", content: "neu" });
  expect(texts(open().getConversationBranch("chat"))).toBe("a b neu");
});

test("a first question that was stored just before a crash is still the beginning", () => {
  // The record has neither activeBranch nor activePath, as when the log was written and the list
  // was not. The answer names no parent and must still land under a.
  storeLog([line("-a")]);
  const store = open();
  store.appendBranchTail("chat", { role: "assistant", content: "b" });
  expect(texts(open().getConversationBranch("chat"))).toBe("a b");
});

test("a deletion that the list refuses leaves the user on the same branch", async () => {
  storeLog([line("-a"), line("ab"), line("bc"), line("ad")], { activeBranch: { tail: "c", length: 3 } });
  const store = open();
  // Reading comes before the obstacle, while the path of the temporary file is still free.
  store.getConversationBranch("chat");
  // A directory in the place of the temporary file makes writing the list fail.
  mkdirSync(`${indexPath}.tmp`);
  await expect(store.deleteMessageFromTree("chat", "c")).rejects.toThrow();
  rmSync(`${indexPath}.tmp`, { recursive: true });
  expect(texts(open().getConversationBranch("chat"))).toBe("a b c");
});

test("messages that cannot be read are no empty conversation", () => {
  storeLog(["garbage", "garbage"]);
  // The log has content but no readable message. Taking it for an empty conversation would let the
  // append begin a new tree beside what is there.
  const before = files();
  expect(() => open().getRecentMessages("chat", 50)).toThrow("读取最近消息失败");
  expect(() => open().appendBranchTail("chat", { role: "user", content: "neu" })).toThrow(
    "对话消息损坏，拒绝迁移或修改",
  );
  expect(files()).toEqual(before);
});

// The first path holds until x, which the log lacks; d is known but comes after the gap, so "a b"
// remains. Of the second nothing remains, and it shows the same as no path at all: "a b c",
// although d and B were written later.
test.each([
  [["a", "b", "x", "d"], "a b"],
  [["x"], "a b c"],
  [undefined, "a b c"],
])("the stored path %j shows %s", (activePath, shown) => {
  storeLog([line("-a"), line("ab"), line("bc"), line("xd"), line("bB")], { activePath });
  expect(texts(open().getConversationBranch("chat"))).toBe(shown);
});

// The three rows meet the checks of strictBranch in their order: no path, a path of three with two
// different ids, and c directly after a although its parent is b. getConversationBranch shows the
// conversation even without a path.
test.each([
  [undefined, "Chat缺少权威activePath"],
  [["a", "b", "b"], "Chat activePath重复"],
  [["a", "c"], "Chat activePath不连续"],
])("a model is not sent a branch that nobody chose: %j", async (activePath, refusal) => {
  storeLog([line("-a"), line("ab"), line("bc")], { activePath });
  await expect(open().getConversationBranchFull("chat")).rejects.toThrow(refusal);
});

test("a log from before there were branches becomes one branch", async () => {
  const old = [1, 2, 3].map((id) => JSON.stringify({ id: `${id}`, role: "user", content: `${id}`, createdAt: id }));
  storeLog(old);
  const before = files();
  // From here writing is refused, so the branch must come from chaining the lines in memory. The
  // snapshot is older than the ownership, which therefore may not leave a file either.
  createRootOwnership(root);
  expect(texts(open().getConversationBranch("chat"))).toBe("1 2 3");
  expect(files()).toEqual(before);
  // Puts a refusal that refuses nothing in place of the former, or the append below would throw.
  refuseIn(root, () => undefined);

  open().appendBranchTail("chat", { role: "user", content: "4" });
  // The strict reading passes only because the append has left a chosen branch in the list; the
  // record as stored above has none.
  expect(texts(await open().getConversationBranchFull("chat"))).toBe("1 2 3 4");
  const stored = readFileSync(logPath("chat"), "utf8").trim().split("\n");
  // The append has also given the old lines their parents, each the line before it.
  expect(stored.map((text) => (JSON.parse(text) as ConversationMessage).parentId)).toEqual([null, "1", "2", "3"]);
});

test("while somebody else owns the data nothing is written", async () => {
  storeLog([line("-a"), line("ab")], { activePath: ["a", "b"] });
  writeFileSync(`${indexPath}.bak`, readFileSync(indexPath));
  // The list must be read from its backup, and the torn file may not be repaired on that occasion.
  writeFileSync(indexPath, "{torn");
  const before = files();
  createRootOwnership(root);
  const store = open();
  expect(texts(store.getConversationBranch("chat"))).toBe("a b");
  const message = { role: "user", content: "c" } as const;
  for (const change of [
    () => store.createConversation(),
    () => store.updateConversationMeta("chat", { title: "x" }),
    () => store.appendBranchTail("chat", message),
    () => store.forkBranchAt("chat", "a", { ...message, attachments: [] }),
    () => store.setActivePath("chat", ["a"]),
    () => store.deleteConversation("chat"),
    () => store.autoArchiveConversations(1),
  ]) {
    expect(change).toThrow("Core 已接管 Chat 业务数据，禁止桌面直接写入对话存储");
  }
  // These two answer with a promise, so they reject where the others throw.
  await expect(store.deleteMessageFromTree("chat", "b")).rejects.toThrow(
    "Core 已接管 Chat 业务数据，禁止桌面直接写入对话存储",
  );
  await expect(store.rebuildConversationList()).rejects.toThrow("Core 已接管 Chat 业务数据，禁止桌面直接写入对话存储");
  expect(files()).toEqual(before);
});

// In the second and third case the list itself is valid, and the newer file beside it is still
// enough to refuse. Rebuilding has to refuse too, or it would replace data of a newer version.
test.each(["conversations.json", "conversations.json.tmp", "conversations.json.bak"])(
  "a newer version in %s refuses all, and not a byte changes",
  async (name) => {
    storeLog([line("-a")]);
    writeFileSync(join(root, name), JSON.stringify({ version: 2, conversations: [] }));
    const before = files();
    const refusal = "不支持的对话索引版本，拒绝读取或覆盖";
    expect(() => open().listConversations()).toThrow(refusal);
    expect(() => open().createConversation()).toThrow(refusal);
    await expect(open().rebuildConversationList()).rejects.toThrow(refusal);
    expect(files()).toEqual(before);
  },
);

test("a list whose file is torn comes back from the version before", () => {
  storeLog([line("-a")]);
  writeFileSync(`${indexPath}.bak`, readFileSync(indexPath));
  writeFileSync(indexPath, "{torn");
  expect(open().listConversations()).toEqual([record]);
  // The torn text is still in some file, so reading the backup has not destroyed it.
  expect(Object.values(files())).toContain("{torn");
});

// The last column is what can be saved: the title from the list where a sound record is left,
// otherwise one made from the log. A list that is gone while a log exists counts as damaged, not
// as a fresh start.
test.each<[string, () => void, string, string[]]>([
  [
    "is torn, with all its versions",
    () => ["", ".tmp", ".bak"].forEach((end) => writeFileSync(indexPath + end, `{${end}`)),
    "对话索引损坏，拒绝覆盖",
    ["帮我 写周报"],
  ],
  ["is gone", () => rmSync(indexPath), "对话索引损坏，拒绝覆盖", ["帮我 写周报"]],
  [
    "names a conversation without a title",
    () => writeFileSync(indexPath, index(record, { id: "other" })),
    "对话索引条目损坏",
    ["标题"],
  ],
  ["names one twice", () => writeFileSync(indexPath, index(record, record)), "对话索引条目损坏", ["标题"]],
  [
    "names a file elsewhere",
    () => writeFileSync(indexPath, index(record, { ...record, id: "../settings" })),
    "对话 ID 包含非法路径片段",
    ["标题"],
  ],
])("a list that %s refuses and stays, and can be made anew", async (_, damage, refusal, titles) => {
  // The assistant speaks first, so the title must come from the first user message, with its line
  // break turned into a space.
  storeLog([line("-a", { role: "assistant" }), line("ab", { content: "帮我\n写周报" }), line("bc")]);
  // utimesSync counts in seconds, so 1000 becomes the 1_000_000 milliseconds expected below. The
  // earlier of birth and change counts as creation.
  utimesSync(logPath("chat"), 1000, 1000);
  damage();
  const before = files();
  expect(() => open().listConversations()).toThrow(refusal);
  expect(() => open().createConversation()).toThrow(refusal);
  expect(files()).toEqual(before);

  await open().rebuildConversationList();
  const after = Object.values(files());
  // Contents are compared without names: a damaged list may be moved aside, but not lost.
  for (const content of Object.values(before)) expect(after).toContain(content);
  expect(
    open()
      .listConversations()
      .map(({ title }) => title),
  ).toEqual(titles);
  if (titles[0] !== record.title)
    expect(open().getConversationMeta("chat")).toMatchObject({ createdAt: 1_000_000, updatedAt: 1_000_000 });
  expect(texts(open().getConversationBranch("chat"))).toBe("a 帮我\n写周报 c");
});

test("conversations that an older list lacks are listed again, but for those that were deleted", async () => {
  const store = open();
  const [kept, newer, deleted] = ["旧的", "新的", "删掉的"].map((title) => {
    const { id } = store.createConversation(title);
    store.appendBranchTail(id, { role: "user", content: `${title}问题` });
    return id;
  });
  const older = JSON.parse(readFileSync(indexPath, "utf8")) as { conversations: { id: string }[] };
  store.deleteConversation(deleted!);
  // Neither of these two may be listed: the copy has a name that is no UUID, and the other log is
  // empty.
  copyFileSync(logPath(newer!), logPath(`${newer} 的副本`));
  writeFileSync(logPath(randomUUID()), "");
  const conversations = older.conversations.filter(({ id }) => id === kept);
  // The backup is made old as well, so the missing record cannot be taken from there. The title
  // then comes from the question: "新的问题" instead of "新的".
  for (const ending of ["", ".bak"]) writeFileSync(indexPath + ending, index(...conversations));

  const next = open();
  await next.listMissingConversations();
  expect(
    next
      .listConversations()
      .map(({ title }) => title)
      .sort(),
  ).toEqual(["新的问题", "旧的"]);
  expect(texts(next.getConversationBranch(newer!))).toBe("新的问题");
});

test.each(["../settings", "a/b", "a\\b", "..", "", "C:", "CON", "a\u0000", "a ", 7 as never])(
  "the id %j reaches no file",
  (id) => {
    const store = open();
    for (const read of [store.getRecentMessages, store.getConversationBranch, store.deleteConversation]) {
      expect(() => read(id, 1)).toThrow();
    }
    // An empty workspace id means none and is accepted, so "/" is tried in its place.
    expect(() => store.createConversation("", "", "", id || "/")).toThrow("INVALID_DOMAIN_REQUEST");
  },
);

test.runIf(knowsLinks)("a link in the place of a log leads nowhere", () => {
  // The target lies within the root but outside the directory of the logs, which is already too
  // far.
  writeFileSync(join(root, "secret"), `${line("-a")}\n`);
  writeFileSync(indexPath, index(record));
  symlinkSync(join(root, "secret"), logPath("chat"));
  expect(() => open().getConversationBranch("chat")).toThrow("对话文件符号链接越界");
});

test("a list that is older than the log hides no message, and a branch that was chosen since stays", () => {
  const store = open();
  const { id } = store.createConversation("问答");
  const say = (content: string) => store.appendBranchTail(id, { role: "user", content });
  const first = say("一");
  // Only Date is moved, one second ahead, so what follows has a later time than the first message;
  // timers stay real.
  vi.useFakeTimers({ now: Date.now() + 1000, toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const older = readFileSync(indexPath);
  ["二", "三"].forEach(say);
  // The list goes back to the state after "一" behind the back of the open store, while the log has
  // three messages.
  writeFileSync(indexPath, older);
  expect(texts(store.getRecentMessages(id, 2).messages)).toBe("二 三");
  say("四");
  expect(texts(open().getConversationBranch(id))).toBe("一 二 三 四");
  // A shorter path chosen on purpose must not be extended to "四" again, although those messages
  // still follow in the log.
  store.setActivePath(id, [first.id]);
  expect(texts(open().getConversationBranch(id))).toBe("一");
});

test("a message that the list cannot follow is not kept, so trying again stores it once", () => {
  storeLog([line("-a")]);
  const store = open();
  store.listConversations();
  mkdirSync(`${indexPath}.tmp`);
  const append = () => store.appendBranchTail("chat", { parentId: "a", role: "assistant", content: "b" });
  expect(append).toThrow();
  rmSync(`${indexPath}.tmp`, { recursive: true });
  append();
  // All branches are read here, so a line left by the failed attempt would show up as a second b.
  expect(texts(open().getConversationMessages("chat"))).toBe("a b");
});

test("removing a branch from the middle of a long log leaves the rest readable, and answers with its end only", async () => {
  const chain = Array.from({ length: 300 }, (_, number) => ({ id: `m${number}`, parentId: `m${number - 1}` }));
  const lines = chain.map((place, number) =>
    line("-x", { ...place, ...(number === 0 && { parentId: null }), content: place.id }),
  );
  // The branch to be removed is s with its child t, which lie apart in the log with lines of the
  // chain between them. Removing them moves the lines behind.
  lines.splice(5, 0, line("-s", { parentId: "m0" }));
  lines.splice(9, 0, line("st"));
  storeLog(lines, { activeBranch: { tail: "m299", length: 300 } });
  const store = open();
  expect(await store.deleteMessageFromTree("chat", "s")).toHaveLength(100);
  const all = chain.map(({ id }) => id).join(" ");
  // The store that deleted must have the new places of the lines as well, not only one that reads
  // the log afresh.
  for (const reader of [store, open()]) expect(texts(reader.getConversationMessages("chat"))).toBe(all);
});
