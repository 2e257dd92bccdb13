/*
 * Tries the session list on real files, in a fresh temporary folder for each test: recovery,
 * rebuilding from logs, shared writes and the change of owners. A store may know changes that are
 * not on disk yet, so the tests compare what it says with what a second store, opened over the
 * same path, can read. Snapshots of all files show where nothing may be touched. Some tests depend
 * on turns of the event loop, because that is when delayed writes happen.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { refuseIn } from "../files";
import { createRootOwnership, resolveSessionStorePaths } from "../root";
import { getPiStatePath } from "./pi-state";
import { rebuildSessionIndex } from "./rebuild-session-index";
import type { StoredAgentSession } from "./session-index";
import { createSessionIndexStore } from "./session-index-store";

let root: string;
let path: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-index-"));
  path = join(root, "agent-sessions.json");
  // Many tests provoke failures on purpose; their messages would bury the test report.
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true, force: true });
});

const session = (id: string, more: Partial<StoredAgentSession> = {}): StoredAgentSession => ({
  id,
  title: `会话 ${id}`,
  createdAt: 1,
  updatedAt: 1,
  ...more,
});
const open = () => createSessionIndexStore(path);
/**
 * The default is evaluated at each call, so idsIn() without a store opens a new one and tells what
 * is on disk.
 */
const idsIn = (store = open()) => store.read().sessions.map(({ id }) => id);
/** Every file of the root with its bytes. */
const contents = () =>
  Object.fromEntries(
    readdirSync(root, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => [entry.name, readFileSync(join(entry.parentPath, entry.name), "utf8")]),
  );

/**
 * Both repeat the wording of indexRefusal up to the path, which the tests append. A change there
 * has to be made here too.
 */
const damaged = "Agent 会话索引损坏且无可用备份，已阻止覆盖，请先恢复: ";
const missing = "Agent 会话索引缺失，但历史数据仍存在，已阻止覆盖，请恢复索引: ";

test("an empty root has an empty list and gets its first file with the first session", () => {
  const store = open();
  expect(store.read()).toEqual({ version: 1, sessions: [] });
  // Reading alone must not create a file.
  expect(contents()).toEqual({});
  store.write({ version: 1, sessions: [session("a")] });
  expect(contents()).toEqual({
    "agent-sessions.json": JSON.stringify({ version: 1, sessions: [session("a")] }, null, 2),
  });
});

test("a torn list comes back from its sound backup, and every byte of both is kept", () => {
  const store = open();
  store.write({ sessions: [session("a")] });
  // The second write turns the first list into the backup, so the backup knows "a" but not "b".
  store.write({ sessions: [session("a"), session("b")] });
  const backup = readFileSync(`${path}.bak`, "utf8");
  const torn = readFileSync(path, "utf8").slice(0, 60);
  writeFileSync(path, torn);

  // Opening and reading is enough for the repair. Session "b" leaves the list, but the torn bytes
  // that name it stay in a third file.
  expect(idsIn()).toEqual(["a"]);
  const { "agent-sessions.json": list, "agent-sessions.json.bak": kept, ...others } = contents();
  expect([list, kept, Object.values(others)]).toEqual([backup, backup, [torn]]);
});

test.each<[name: string, files: Record<string, string>, refusal: string]>([
  ["nothing readable is left", { "": "{torn", ".tmp": "[]", ".bak": '{"sessions":[{"id":" "}]}' }, damaged],
  ["the list is gone, its logs are not", {}, missing],
])("when %s, nobody gets an empty list and nothing is written over", (_, files, refusal) => {
  // Both cases have a log. In the first, each of the three files fails differently: torn JSON,
  // JSON that is no index, and an index with a blank id.
  mkdirSync(join(root, "agent-sessions"));
  writeFileSync(join(root, "agent-sessions", "a.jsonl"), "{}\n");
  for (const [suffix, text] of Object.entries(files)) writeFileSync(path + suffix, text);
  const before = contents();
  const store = open();
  expect(() => store.read()).toThrow(refusal + path);
  expect(() => store.write({ sessions: [session("new")] })).toThrow(refusal + path);
  expect(contents()).toEqual(before);
});

test("a lost list is made again from the logs; what could not be read stays, and the engines' states come back", async () => {
  const store = open();
  // The bindings of "pi" go to the file of the engines' states, which is not damaged below; that
  // is how they return at the end.
  store.write({ sessions: [session("claude"), session("pi", { piEntryBindings: { message: "entry" } })] });
  const logs = join(root, "agent-sessions");
  mkdirSync(logs);
  const prompt = (content: unknown, more = {}) =>
    `${JSON.stringify({ type: "user", message: { content }, ...more })}\n`;
  // Before its real prompt the first log has a system message, a torn line, a tool result and a
  // subagent's prompt, none of which may become the title. The graph and harness files must not
  // turn into sessions.
  const files = {
    "claude.jsonl":
      '{"type":"system","subtype":"init"}\n{torn\n' +
      prompt([{ type: "tool_result", tool_use_id: "1" }]) +
      prompt("由子代理提出", { parent_tool_use_id: "1" }) +
      prompt([{ type: "text", text: "<attached_files>\n报表.xlsx\n</attached_files>\n\n整理  这份报表\n谢谢" }]),
    "pi.jsonl": `{"role":"user","content":"旧的提问","createdAt":3}\n`,
    "pi-graph.jsonl": "{}\n",
    "pi-pi-harness.jsonl": "{}\n",
    "silent.jsonl": "",
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(logs, name), text);
  // A folder with the name of a log exists but cannot be read as one. Its session must still be
  // listed, under the default title.
  mkdirSync(join(logs, "unreadable.jsonl"));
  // Given in seconds, while the list counts milliseconds: 1000 becomes 1_000_000. The creation
  // time is later, so the smaller modification time serves for both fields.
  utimesSync(join(logs, "pi.jsonl"), 1000, 1000);
  // With the list and its backup both unreadable and no record left in them, titles can come only
  // from the logs.
  for (const suffix of ["", ".bak"]) writeFileSync(path + suffix, `{damaged${suffix}`);

  await rebuildSessionIndex(resolveSessionStorePaths(root));
  const list = store.list();
  expect(list.map(({ id, title }) => [id, title]).sort()).toEqual([
    ["claude", "整理 这份报表 谢谢"],
    ["pi", "旧的提问"],
    ["silent", "新 Agent 会话"],
    ["unreadable", "新 Agent 会话"],
  ]);
  // Sorted by newest first, the log dated back to 1970 comes last.
  expect(list.at(-1)).toEqual({
    id: "pi",
    title: "旧的提问",
    createdAt: 1_000_000,
    updatedAt: 1_000_000,
    piEntryBindings: { message: "entry" },
  });
  const after = contents();
  expect(after).toMatchObject(files);
  expect(Object.values(after)).toEqual(expect.arrayContaining(["{damaged", "{damaged.bak"]));

  // This time the list can be read, so the rebuild only adds to it: "next" has no log and stays
  // all the same.
  store.write({ sessions: [...list, session("next")] });
  await rebuildSessionIndex(resolveSessionStorePaths(root));
  expect(idsIn(store)).toContain("next");
});

test("what a torn list still tells of a session is not lost either", async () => {
  const store = open();
  const known = session("a", { workspaceId: "workspace", sdkSessionId: "engine" });
  store.write({ sessions: [known, session("b"), session("never used")] });
  mkdirSync(join(root, "agent-sessions"));
  for (const id of ["a", "b"]) writeFileSync(join(root, "agent-sessions", `${id}.jsonl`), "");
  const text = readFileSync(path, "utf8");
  // Cuts inside the record of "b", before its title. The record of "a" is still whole and can be
  // taken over with its workspace and engine ids.
  writeFileSync(path, text.slice(0, text.indexOf('"b"') + 10));
  await rebuildSessionIndex(resolveSessionStorePaths(root));
  // "b" is made from its empty log and gets the default title. "never used" has no log and does
  // not come back.
  expect(store.read().sessions).toEqual([known, { ...session("b"), title: "新 Agent 会话", ...times }]);
});

/**
 * May stand below the test that uses it, since test bodies run only after the whole file has been
 * loaded.
 */
const times = { createdAt: expect.any(Number) as number, updatedAt: expect.any(Number) as number };

test("two stores over one file see what the other wrote", () => {
  const [one, other] = [open(), open()];
  one.write({ sessions: [session("a")] });
  // Each write starts from a fresh read; a store that trusted its own earlier copy would drop the
  // other's session here.
  other.write({ sessions: [...other.read().sessions, session("b")] });
  one.write({ sessions: [...one.read().sessions, session("c")] });
  expect([idsIn(one), idsIn(other)]).toEqual([
    ["a", "b", "c"],
    ["a", "b", "c"],
  ]);
});

test("the engines' states are written when their value changes, also in place, and only then", () => {
  const store = open();
  const stateFile = getPiStatePath(path);
  store.write({ sessions: [session("a", { piEntryBindings: { one: "1" } }), session("b")] });
  expect(readFileSync(path, "utf8")).not.toContain("piEntryBindings");

  const index = store.read();
  // Changes the very object that was read. A store that compared only identities would take the
  // state for unchanged and not write it.
  index.sessions[0]!.piEntryBindings!.two = "2";
  store.write(index);
  expect(open().get("a")?.piEntryBindings).toEqual({ one: "1", two: "2" });

  // Nanoseconds, so that even a write shortly after the first would show.
  const { mtimeNs } = statSync(stateFile, { bigint: true });
  store.write({ sessions: store.read().sessions.map((record) => ({ ...record, title: "新标题" })) });
  expect(statSync(stateFile, { bigint: true }).mtimeNs).toBe(mtimeNs);
  expect(open().get("a")).toMatchObject({ title: "新标题", piEntryBindings: { one: "1", two: "2" } });
});

test("a list of the older form, with the states inside, is separated once and loses nothing", () => {
  const old = session("old", { piFileCheckpoints: { entry: "/path" } });
  // The state of "old" lies inside the list and that of "b" already in the separate file; a read
  // has to join both.
  writeFileSync(getPiStatePath(path), JSON.stringify({ version: 1, states: { b: { entryBindings: { m: "e" } } } }));
  writeFileSync(path, JSON.stringify({ sessions: [old, session("b")] }));
  const before = contents();
  const joined = [old, session("b", { piEntryBindings: { m: "e" } })];
  // Ownership that is created but not taken forbids writing: the states are joined for the reader,
  // while the files keep their older form.
  createRootOwnership(root);
  expect(open().read().sessions).toEqual(joined);
  expect(contents()).toEqual(before);
  // Lifts the refusal, so the next read may separate the states from the list. The last read
  // proves that they are still found afterwards.
  refuseIn(root, () => undefined);

  expect(open().read().sessions).toEqual(joined);
  expect(readFileSync(path, "utf8")).not.toContain("piFileCheckpoints");
  expect(open().read().sessions).toEqual(joined);
});

test("while somebody else owns the sessions, nothing is written and nothing repaired", () => {
  createRootOwnership(root);
  const store = open();
  writeFileSync(path, "{torn");
  writeFileSync(`${path}.bak`, JSON.stringify({ sessions: [session("a")] }));
  const before = contents();
  // The sound backup answers the read, but the torn list stays as it is, since repairing would be
  // a write.
  expect(idsIn(store)).toEqual(["a"]);
  expect(() => store.write({ sessions: [] })).toThrow("会话索引由Core管理，桌面不能写入");
  expect(contents()).toEqual(before);
});

test.each([
  ["the same id twice", { sessions: [session("a"), session("a")] }],
  ["a blank id", { sessions: [session("  ")] }],
  ["no list", { sessions: {} as never }],
  ["a version that is no number", { version: "1" as never, sessions: [] }],
])("an invalid list is refused: %s", (_, index) => {
  expect(() => open().write(index)).toThrow("Agent 会话索引格式无效，已阻止写入");
  // The refusal comes before the disk is touched: not even a temporary file is left.
  expect(contents()).toEqual({});
});

test("the newest sessions come first, archived ones when asked", () => {
  const store = open();
  const sessions = [
    session("old"),
    session("new", { updatedAt: 3 }),
    session("gone", { updatedAt: 2, archived: true }),
  ];
  store.write({ sessions: [...sessions, session("unsent", { archived: true, draft: true })] });
  expect(store.list().map(({ id }) => id)).toEqual(["new", "old"]);
  // "old" and "unsent" have the same time and keep the order in which they were written.
  expect(store.list(true).map(({ id }) => id)).toEqual(["new", "gone", "old", "unsent"]);
  expect([store.get("gone")?.archived, store.get("?")]).toEqual([true, undefined]);
});

/** Nothing can be created in the root meanwhile, whoever runs this. */
function blockWrites(): () => void {
  // A folder that is not empty occupies the name of the temporary file. Unlike missing
  // permissions, this also stops a user who may write everywhere.
  const taken = `${path}.tmp`;
  mkdirSync(join(taken, "in the way"), { recursive: true });
  return () => rmSync(taken, { recursive: true });
}

test("what the disk refuses is told, and not believed in memory either", () => {
  const store = open();
  store.write({ sessions: [session("a")] });
  const release = blockWrites();
  const index = store.read();
  // Only the object handed out by the read has "b" now. After the refused write, the store must
  // still answer with what the disk has.
  index.sessions.push(session("b"));
  expect(() => store.write(index)).toThrow("写入 Agent 会话索引失败");
  expect(idsIn(store)).toEqual(["a"]);
  release();
  store.write({ sessions: [session("a"), session("b")] });
  expect(idsIn()).toEqual(["a", "b"]);
});

test("changes that are written soon share one write, lose nothing of others, and survive a refusal", async () => {
  const store = open();
  store.write({ sessions: ["a", "b", "c"].map((id) => session(id)) });
  const titles = () =>
    open()
      .list()
      .map(({ title }) => title);
  // A write puts a new file in place of the old one, so an unchanged inode shows that nothing has
  // been written yet.
  const before = statSync(path).ino;
  store.put(session("a", { title: "一" }), { isSoon: true });
  store.put(session("b", { title: "二" }), { isSoon: true });
  expect([store.get("a")?.title, statSync(path).ino]).toEqual(["一", before]);
  // Another store writes while two changes still wait. The first store must show all three titles,
  // and its later write must not undo "三".
  open().put(session("c", { title: "三" }));
  expect(store.list().map(({ title }) => title)).toEqual(["一", "二", "三"]);
  await new Promise(setImmediate);
  expect(titles()).toEqual(["一", "二", "三"]);

  mkdirSync(`${path}.tmp`);
  store.put(session("a", { title: "四" }), { isSoon: true });
  await new Promise(setImmediate);
  // The disk has refused, so a new store reads the old title, while the store that took the change
  // still answers with the new one.
  expect([titles()[0], store.get("a")?.title]).toEqual(["一", "四"]);
  rmSync(`${path}.tmp`, { recursive: true });
  // No further put follows: the store has to try again by itself once the way is free.
  await expect.poll(titles, { timeout: 5000 }).toEqual(["四", "二", "三"]);
});

test("what the disk has refused is outdated once somebody else has had the list", async () => {
  const ownership = createRootOwnership(root);
  // Lifts the refusal for this root when the test ends, whatever its outcome.
  onTestFinished(() => refuseIn(root, () => undefined));
  ownership.take();
  const store = open();
  store.write({ sessions: [session("a"), session("b")] });
  mkdirSync(`${path}.tmp`);
  store.put(session("a", { title: "旧" }), { isSoon: true });
  await new Promise(setImmediate);
  rmSync(`${path}.tmp`, { recursive: true });
  ownership.giveUp();
  // Plays the other owner, who saves a newer title for the same session while the refused change
  // is still remembered.
  writeFileSync(path, JSON.stringify({ sessions: [session("a", { title: "新" }), session("b")] }));
  ownership.take();
  expect(store.get("a")?.title).toBe("新");
  store.put(session("b", { title: "二" }));
  // Leaves time for a late retry of the refused write, which would bring "旧" back over the newer
  // title.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(open().get("a")?.title).toBe("新");
});

test("what waits to be written is written before somebody else has the list", () => {
  const ownership = createRootOwnership(root);
  onTestFinished(() => refuseIn(root, () => undefined));
  ownership.take();
  open().put(session("child", { delegationStatus: "running" }));
  // Nothing is awaited between the put and the read, so giving up has to write the waiting record
  // before it returns.
  ownership.giveUp();
  expect(idsIn(open())).toEqual(["child"]);
});

test("single records are added, replaced in their place and removed", () => {
  const store = open();
  for (const record of [session("a"), session("b"), session("a", { title: "二" })]) store.put(record);
  // The second "a" takes the place of the first instead of moving to the end.
  expect(open().read().sessions).toEqual([session("a", { title: "二" }), session("b")]);
  // Removing returns the record that was there, and undefined when there is none.
  expect([store.remove("a")?.title, store.remove("a"), idsIn()]).toEqual(["二", undefined, ["b"]]);
});

test("a session that is removed takes its engine's state along", () => {
  const store = open();
  for (const id of ["a", "b"]) store.put(session(id, { piEntryBindings: { message: id } }));
  store.remove("a");
  const states = { b: { entryBindings: { message: "b" } } };
  // Looks into the file itself, because a leftover state without a session would not show in the
  // list.
  expect(JSON.parse(readFileSync(getPiStatePath(path), "utf8"))).toEqual({ version: 1, states });
});

test("a list of another version keeps that, and all that this program does not know", () => {
  // Three things are foreign here: the version, a field of the list and a field of a record.
  // Adding "b" must leave them all as they are.
  const newer = { version: 99, folders: ["x"], sessions: [{ ...session("a"), colour: "red" }] };
  writeFileSync(path, JSON.stringify(newer));
  open().put(session("b"));
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({ ...newer, sessions: [...newer.sessions, session("b")] });
});

test("children that begin share a write, and what one has brought waits for nothing", async () => {
  const store = open();
  store.write({ sessions: [session("parent")] });
  const child = (id: string) => session(id, { delegationStatus: "running" });
  for (const id of ["a", "b", "c"]) store.put(child(id));
  // Running children wait even without isSoon: their own store has them at once, the disk only the
  // parent.
  expect([idsIn(store), idsIn(open())]).toEqual([["parent", "a", "b", "c"], ["parent"]]);
  // Somebody else has changed the list meanwhile.
  open().write({ sessions: [session("parent"), session("other")] });
  // The waiting records are laid over the list as it is now, so "other" stays and the children
  // follow it.
  expect(idsIn(store)).toEqual(["parent", "other", "a", "b", "c"]);
  await nextTurn();
  expect(idsIn(open())).toEqual(["parent", "other", "a", "b", "c"]);
  store.put({ ...child("c"), title: "三" }, { isSoon: true });
  await nextTurn();
  // A mere change to a child that is known and still running waits longer than one turn.
  expect(open().get("c")?.title).not.toBe("三");
  // The end of a child is written in the next turn and takes the waiting title of "c" along,
  // though that alone would have waited.
  store.put({ ...child("b"), delegationStatus: "completed" }, { isSoon: true });
  await nextTurn();
  expect(open().get("b")?.delegationStatus).toBe("completed");
  expect(open().get("c")?.title).toBe("三");
  store.put({ ...child("a"), title: "一" }, { isSoon: true });
  // With no finished child to hurry it, the title still reaches the disk, only later; hence the
  // polling.
  await expect.poll(() => open().get("a")?.title).toBe("一");
});
