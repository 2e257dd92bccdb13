/*
 * Runs the draft handlers, the draft store and the held files together on real files, with only
 * the desktop kept in memory. Calling start() again builds new stores over the same root, so what
 * was in memory is gone and the disk alone decides, as after a restart. A sudden end is played by
 * placing .tmp files by hand and setting file times; a new store looks at such leftovers when a
 * kind's folder is first used.
 */
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import type { HeldFile } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createDraftStore } from "./draft-store";
import { registerDraftHandlers } from "./handlers";
import { createHeldFiles } from "./held-files";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-drafts-"));
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true, force: true });
});

/** Two windows of one start. */
async function start() {
  const desktop = createMemoryDesktop();
  registerDraftHandlers(desktop.messages, createDraftStore(root), createHeldFiles(join(root, "held-files")));
  const open = async () => (await desktop.windows.open({ address: "app:///" })).page;
  return [await open(), await open()] as const;
}

test("what was written is there at the next start, and what was sent is not", async () => {
  const [page] = await start();
  // Slashes and colons cannot stand in every file name. The store names the file by a hash of the
  // key, and the key itself comes back from the file's content.
  const key = "core:一台机器:/项目/说明.md";
  // Not awaited on purpose: both writes of "a" go through the queue of its file, so the later text
  // wins whether or not the older write has begun.
  void page.call("drafts:write", "chat", [["a", "你"]], 1);
  await page.call(
    "drafts:write",
    "chat",
    [
      ["a", "你好"],
      ["b", "已发送"],
      [key, "长".repeat(100_000)],
    ],
    2,
  );
  expect(page.callSync("drafts:write-sync", "chat", [["b", null]])).toBe(true);
  const [later] = await start();
  const drafts = new Map(await later.call("drafts:read-all", "chat"));
  expect([...drafts.keys()].sort()).toEqual(["a", key]);
  expect(drafts.get("a")).toBe("你好");
  expect(await later.call("drafts:read", "chat", key)).toHaveLength(100_000);
});

test("the last words of a closing page are not overtaken by what was still being written", async () => {
  const [page] = await start();
  // The long text keeps this write busy while the closing page writes synchronously.
  const earlier = page.call("drafts:write", "chat", [["a", "第一句".repeat(100_000)]], 1);
  page.callSync("drafts:write-sync", "chat", [["a", "最后一句"]]);
  // This resolves although its text is dropped: the synchronous write removed the entry in the
  // store's map of newest changes, so the older write counts as outdated and its giving up is not
  // reported as a failure.
  await earlier;
  const [later] = await start();
  expect(await later.call("drafts:read-all", "chat")).toEqual([["a", "最后一句"]]);
});

test("a text whose writing a sudden end has overtaken is there, and no half of one", async () => {
  const [page] = await start();
  await page.call("drafts:write", "chat", [["a", "旧的"]], 1);
  const folder = join(root, "chat");
  const file = readdirSync(folder).find((name) => name.endsWith(".json"))!;
  // A leftover is taken only when it is newer than the finished draft, so the finished one is made
  // very old.
  utimesSync(join(folder, file), 1, 1);
  writeFileSync(join(folder, `${file}.1.tmp`), JSON.stringify(["a", "新的"]));
  // Cut off in the middle, this one yields no key, so it is deleted without being used.
  writeFileSync(join(folder, `${file}.2.tmp`), '["a", "写了一');
  const [later] = await start();
  expect(await later.call("drafts:read", "chat", "a")).toBe("新的");
  expect(readdirSync(folder).filter((name) => name.endsWith(".tmp"))).toEqual([]);
});

test("a sudden end brings back nothing that was sent meanwhile, and loses no message that nobody has sent", async () => {
  const [page] = await start();
  await page.call("drafts:write", "chat", [["a", "发"]], 1);
  const folder = join(root, "chat");
  const [draft] = readdirSync(folder);
  const writing = page.call("drafts:write", "chat", [["a", "发送"]], 2);
  writeFileSync(join(folder, `${draft}.1.tmp`), JSON.stringify(["a", "发送"]));
  // The write begun above is still entered as the newest change, and for that reason the removal
  // also clears the draft's .tmp files. Otherwise the next start could bring the sent text back.
  page.callSync("drafts:write-sync", "chat", [["a", null]]);
  expect(readdirSync(folder)).toEqual([]);
  await writing;

  const queue = { messages: [{ id: "一" }, { id: "二" }] };
  await page.call("drafts:write", "waiting-messages", [["s", queue]], 3);
  const queues = join(root, "waiting-messages");
  const [file] = readdirSync(queues);
  // With the finished file this old, age cannot be why the leftover is refused. It is refused
  // because message 一 waits in the finished file and is absent from the leftover: taking it would
  // lose a message.
  utimesSync(join(queues, file!), 1, 1);
  writeFileSync(join(queues, `${file}.1.tmp`), JSON.stringify(["s", { messages: [{ id: "二" }] }]));
  const [later] = await start();
  expect(await later.call("drafts:read", "waiting-messages", "s")).toEqual(queue);
});

test("what an end long ago has left behind does not come back: since then it may have been sent", async () => {
  const [page] = await start();
  await page.call("drafts:write", "chat", [["a", "很久以前"]], 1);
  const folder = join(root, "chat");
  const [draft] = readdirSync(folder);
  const left = join(folder, `${draft}.1.tmp`);
  copyFileSync(join(folder, draft!), left);
  // The removal below changes the folder now, far more than the allowed 60 seconds after this
  // time, so the leftover counts as belonging to an earlier end. Without that limit it would be
  // restored, as no finished draft stands against it.
  utimesSync(left, 1, 1);
  await page.call("drafts:write", "chat", [["a", null]], 2);
  const [later] = await start();
  expect(await later.call("drafts:read", "chat", "a")).toBeNull();
  expect(readdirSync(folder)).toEqual([]);
});

test("a damaged draft is kept beside the others, and takes none of them with it", async () => {
  const [page] = await start();
  await page.call("drafts:write", "agent", [["a", "一"]], 1);
  // Listed before "b" is written, so the single name is surely the file of "a".
  const [file] = readdirSync(join(root, "agent"));
  await page.call("drafts:write", "agent", [["b", "二"]], 2);
  writeFileSync(join(root, "agent", file!), "\0\0\0");
  // A folder with a draft's ending: reading it fails with something other than a missing file, and
  // read-all must pass over it and still return "b".
  mkdirSync(join(root, "agent", "no file.json"));
  const [later] = await start();
  expect(await later.call("drafts:read-all", "agent")).toEqual([["b", "二"]]);
  expect(readdirSync(join(root, "agent"))).toContainEqual(expect.stringContaining(`${file}.damaged-`));
});

test("drafts of an earlier version are taken over once, and never over newer ones", async () => {
  const [page] = await start();
  await page.call("drafts:write", "chat", [["a", "新的"]], 1);
  expect(await page.call("drafts:wants-earlier", "chat")).toBe(true);
  const earlier = [
    ["a", "旧的"],
    ["b", "旧的"],
  ] as const;
  // "a" already has a file here and keeps its newer text; only "b" is taken over.
  await page.call("drafts:take-earlier", "chat", earlier);
  await page.call("drafts:write", "chat", [["b", null]], 2);
  const [later] = await start();
  expect(await later.call("drafts:wants-earlier", "chat")).toBe(false);
  // The mark left by the first takeover makes this do nothing. Without it, "b" would return after
  // its removal.
  await later.call("drafts:take-earlier", "chat", earlier);
  expect(await later.call("drafts:read-all", "chat")).toEqual([["a", "新的"]]);
});

test("files wait with their messages, until these are sent or their session is deleted", async () => {
  const [page] = await start();
  const bytes = new Uint8Array([0, 255]);
  const [a, b] = ["a", "b"].map((id) => ({ sessionId: "core:x:s", id })) as [HeldFile, HeldFile];
  for (const file of [a, b]) await page.call("drafts:hold-file", file, bytes);
  await page.call("drafts:forget-held-file", a);
  const [later] = await start();
  expect(await later.call("drafts:read-held-file", a)).toBeNull();
  expect([...(await later.call("drafts:read-held-file", b))!]).toEqual([0, 255]);
  await later.call("drafts:forget-held-files", "core:x:s");
  expect(await later.call("drafts:read-held-file", b)).toBeNull();
  // The first id has characters that the held files refuse in a file name; the second is no object
  // at all. Both end in the same message.
  for (const file of [{ sessionId: "s", id: "../a" }, undefined]) {
    await expect(later.call("drafts:read-held-file", file as HeldFile)).rejects.toThrow("附件信息不完整");
  }
});

test("a page decides no path", async () => {
  const [page] = await start();
  // The kind becomes a folder name as it stands, so an unknown one must be refused; a key is
  // hashed and may contain anything.
  await expect(page.call("drafts:write", "../.." as "chat", [["a", "b"]], 1)).rejects.toThrow("没有这种草稿");
  await page.call("drafts:write", "chat", [["../../a", "b"]], 2);
  expect(readdirSync(root)).toEqual(["chat"]);
});
