/*
 * Runs the message store against real files in a temporary folder that is made and removed around
 * each test. Logs are often damaged or rewritten behind the store's back, and then read through
 * it. A store remembers where the lines of its logs begin, so a test that needs a fresh start
 * creates another store over the same paths; the two share only what is on disk.
 */
import {
  appendFileSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { knowsBirthTimes } from "../../../../tools/testing/wine";
import { createAgentPayloadCodec, createBlobStore } from "../blobs";
import { layoutOf, resolveSessionStorePaths, type SessionStorePaths } from "../root";
import { createMessageStore } from "./message-store";

let root: string;
let paths: SessionStorePaths;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-messages-"));
  paths = resolveSessionStorePaths(root);
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true, force: true });
});

const prompt = (text: string, uuid = text): SDKMessage => ({ type: "user", uuid, message: { content: text } });
/**
 * The end is left out: from 0 to 3 gives the texts 0, 1 and 2, which are also the uuids.
 */
const prompts = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => prompt(String(from + index)));
const logPath = (id: string) => join(paths.sessionsDir, `${id}.jsonl`);
const logFiles = () => readdirSync(paths.sessionsDir).sort();

test("pages count back from the end", async () => {
  const store = createMessageStore(paths);
  // The end index is inclusive, so an empty page has -1.
  expect(await store.readPage("a")).toEqual({ messages: [], total: 0, startIndex: 0, endIndex: -1, hasMore: false });
  store.append("a", []);
  expect(existsSync(paths.sessionsDir)).toBe(false);

  store.append("a", prompts(0, 100));
  // Without a size a page has 60 lines: 100 - 60 = 40 is its first index, and more remain before
  // it.
  const last = { messages: prompts(40, 100), total: 100, startIndex: 40, endIndex: 99, hasMore: true };
  expect(await store.readPage("a")).toEqual(last);
  const first = { messages: prompts(0, 40), total: 100, startIndex: 0, endIndex: 39, hasMore: false };
  // The line at `before` is not part of the page, so only 40 of the 60 wanted lines are left.
  expect(await store.readPage("a", { tail: 60, before: 40 })).toEqual(first);
  for (const page of [{ tail: 0 }, { before: -1 }, { tail: 1.5 }, { before: NaN }]) {
    await expect(store.readPage("a", page)).rejects.toThrow("INVALID_PAGE");
  }
});

test("a line that cannot be read is told and never closes the conversation", async () => {
  const store = createMessageStore(paths);
  store.append("a", prompts(0, 2));
  // The torn line has no line break; the next append must still put its message on a line of its
  // own.
  appendFileSync(logPath("a"), '{"type":"user","mess');
  store.append("a", prompts(2, 3));
  appendFileSync(logPath("a"), '{"role":"assistant","content":"旧回复","createdAt":5}\n[]\n');

  // Indexes count lines, not messages: the torn one is 2, prompt 2 is 3, the old reply 4 and the
  // empty array 5. Hence a total of 6 with four messages.
  const issues = [
    { index: 2, path: "", code: "INVALID_JSON" },
    { index: 5, path: "", code: "INVALID_MESSAGE" },
  ];
  const old = { type: "assistant", message: { content: [{ type: "text", text: "旧回复" }] }, _legacy: true };
  const page = await store.readPage("a");
  expect(page).toMatchObject({ total: 6, messages: [...prompts(0, 3), old], issues });
  expect(await store.read("a")).toEqual(page.messages);
});

test("a log that an editor has saved with its mark keeps its first message, also when it is written anew", async () => {
  createMessageStore(paths).append("a", prompts(0, 3));
  writeFileSync(logPath("a"), `\uFEFF${readFileSync(logPath("a"), "utf8")}`);
  // A new store has to find the line starts itself, with the mark's three bytes before the first.
  const store = createMessageStore(paths);
  expect(await store.readPage("a")).toMatchObject({ messages: prompts(0, 3), total: 3 });
  store.append("a", prompts(3, 4));
  expect(await store.read("a")).toEqual(prompts(0, 4));
  await store.replace("a", (await store.read("a")).slice(0, 2));
  expect(await store.read("a")).toEqual(prompts(0, 2));
});

test("a message too long for its line is stored with its beginning and comes back whole", async () => {
  const store = createMessageStore(paths);
  const message = prompt("长".repeat(100_000), "long");
  store.append("a", [message]);
  const [stored] = await store.read("a");
  expect(stored).toMatchObject({ message: { content: "长".repeat(2000) } });
  // A second codec over the same folder shows that the whole text is on disk, not just in the
  // store's memory.
  const codec = createAgentPayloadCodec(createBlobStore(() => paths.blobsDir));
  expect((await codec.hydrate({ kind: "agent", id: "a" }, stored!)).message).toMatchObject(message);
});

test("replacing leaves exactly what it says", async () => {
  const store = createMessageStore(paths);
  store.append("a", prompts(0, 5));
  await store.replace("a", prompts(1, 3));
  expect(readFileSync(logPath("a"), "utf8")).toBe(
    prompts(1, 3)
      .map((message) => `${JSON.stringify(message)}\n`)
      .join(""),
  );
  await store.replace("a", []);
  // An empty log stays as a file, and writing it anew leaves no other file beside it.
  expect([readFileSync(logPath("a"), "utf8"), logFiles()]).toEqual(["", ["a.jsonl"]]);
});

test.runIf(knowsBirthTimes)(
  "a later start does not read a long log again, and is not misled by what was kept of it",
  async () => {
    const long = (from: number, to: number, text = "长") =>
      Array.from({ length: to - from }, (_, index) => prompt(text.repeat(1000), String(from + index)));
    const lastPage = () => createMessageStore(paths).readPage("a", { tail: 1 });
    createMessageStore(paths).append("a", long(0, 500));
    await lastPage();
    createMessageStore(paths).append("a", long(500, 510));
    // Two old lines become one, which only somebody who read them again would notice.
    writeFileSync(logPath("a"), readFileSync(logPath("a"), "utf8").replace("\n", " "));
    // Counting the lines again would give 509; 510 can only come from what was kept.
    expect(await lastPage()).toMatchObject({ total: 510, messages: [{ uuid: "509" }] });

    // This text takes one byte a character instead of three, but 1600 such lines are still longer
    // than the 510 before. The file seems to have grown, so its size alone does not tell that the
    // kept line starts are void.
    writeFileSync(
      logPath("a"),
      long(0, 1600, "x")
        .map((message) => `${JSON.stringify(message)}\n`)
        .join(""),
    );
    expect(await lastPage()).toMatchObject({ total: 1600, messages: [{ uuid: "1599" }] });
    const kept = join(layoutOf(root).logIndexesDir, "a");
    // A kept index cut short must not be believed; the count comes from the log again.
    truncateSync(kept, 100);
    expect(await lastPage()).toMatchObject({ total: 1600 });
    await createMessageStore(paths).remove("a");
    expect(existsSync(kept)).toBe(false);
  },
);

test("an id from outside is never a path", () => {
  // The path is checked while the log is looked up, so append throws at once, before anything is
  // written.
  expect(() => createMessageStore(paths).append("../agent-sessions", prompts(0, 1))).toThrow("sessionId");
  expect(() => createMessageStore(paths).append("..", prompts(0, 1))).toThrow("sessionId");
});

test("a session goes with all its files, wherever they lie", async () => {
  const files = createMessageStore(paths);
  createMessageStore(paths).append("a", prompts(0, 1));
  // This id begins with the removed one, so deleting by prefix would take its log too.
  createMessageStore(paths).append("ab", prompts(0, 1));
  for (const name of ["a-graph.jsonl", "a-pi-harness.jsonl"]) writeFileSync(join(paths.sessionsDir, name), "");
  await files.remove("a");
  // Removing what is already gone is no error.
  await files.remove("a");
  expect(logFiles()).toEqual(["ab.jsonl"]);
});
