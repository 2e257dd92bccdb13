/*
 * Checks the codec that keeps stored lines within a byte budget by moving long texts into blobs,
 * leaving a shortened text and a reference behind. Messages go out through `serialize` or
 * `externalizeLine` and come back through `hydrate`; damaged lines are given to `parseStored`.
 * Each test has its own temporary folder, and the codec is built anew for each call, so what
 * passes from one step to the next lies in the message and on disk.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BlobRef } from "@riziro/shared/agent-messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { processorTimeOf } from "../../../../tools/testing/processor-time";
import { knowsLinks } from "../../../../tools/testing/wine";
import { blobPathForHash, writeBlob } from "./blob-store";
import { createBlobStore, createPayloadCodec, type PayloadContext } from "./payload-codec";

interface Message {
  type: string;
  _riziroBlobs?: BlobRef[];
  [field: string]: unknown;
}

const context: PayloadContext = { kind: "agent", id: "session" };
let folder: string;
let blobs: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-blobs-"));
  blobs = join(folder, "blobs");
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const codec = (maxLength: number) =>
  createPayloadCodec<Message>(
    createBlobStore(() => blobs),
    { maxLength, isMessage: (value): value is Message => "type" in value },
  );

const store = (message: Message, maxLength: number) => {
  const line = codec(maxLength).serialize(context, message);
  return { line, stored: JSON.parse(line) as Message };
};
const blobFiles = () => readdirSync(blobs, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
const codesOf = (issues: { code: string }[]) => issues.map(({ code }) => code);

test("a line within its budget is stored to the byte", () => {
  const line = `{"type":"user",  "text":"${"长".repeat(600)}"}\r\n`;
  expect(codec(5000).externalizeLine(context, line)).toBe(line);
  // The first line is within 5000 bytes and keeps even its double blank. This one is over 50 only
  // because of its blanks, so writing it compactly is enough: 15 characters, and the line ending
  // stays.
  const spaced = `{"type":"user"${" ".repeat(100)}}\r\n`;
  expect(codec(50).externalizeLine(context, spaced)).toBe('{"type":"user"}\r\n');
});

test("the longest texts leave the line first, and come back whole", async () => {
  const message = {
    type: "assistant",
    message: { content: [{ text: "短".repeat(1000) }, { text: "😀".repeat(5000) }, { text: "x".repeat(9000) }] },
  };
  // The three texts take 3000, 20,000 and 9000 bytes, too much for 17,000. Cutting the middle one
  // to 1000 signs of 4 bytes leaves about 16,000, so the others stay whole. `chars` counts UTF-16
  // units, two for each emoji.
  const { line, stored } = store(message, 17_000);
  expect(Buffer.byteLength(line)).toBeLessThanOrEqual(17_000);
  expect(stored._riziroBlobs).toMatchObject([{ path: "message.content[1].text", chars: 10_000, bytes: 20_000 }]);
  expect(stored.message).toMatchObject({ content: [{}, { text: "😀".repeat(1000) }, { text: "x".repeat(9000) }] });
  expect(await codec(17_000).hydrate(context, stored)).toEqual({
    message: { ...message, _riziroBlobs: stored._riziroBlobs },
    issues: [],
  });
});

test("what is still too long keeps less of the same texts, and never half a character", () => {
  const text = "a" + "😀".repeat(5000);
  const { line, stored } = store({ type: "user", text, middle: "m".repeat(600) }, 900);
  expect(Buffer.byteLength(line)).toBeLessThanOrEqual(900);
  // Of `middle` 200 units are kept. In `text` the 200th would be the first half of a pair, so it
  // ends at 1 + 99 × 2 = 199.
  expect(stored).toMatchObject({ text: "a" + "😀".repeat(99), middle: "m".repeat(200) });
  expect(stored._riziroBlobs?.map(({ path, chars }) => [path, chars])).toEqual([
    ["text", 10_001],
    ["middle", 600],
  ]);
  expect(blobFiles()).toHaveLength(2);
});

// In a path, "a.b" means the text `b` inside `a`, so a key with a dot in it cannot be told from
// that. Half a surrogate pair has no UTF-8 form and would not come back from a file.
test.each<[name: string, message: Message]>([
  ["numbers only", { type: "user", numbers: Array.from({ length: 5000 }, (_, index) => index) }],
  ["a text under a name that no path can hold", { type: "user", "a.b": "x".repeat(9000), a: { b: "y" } }],
  ["a text with half a character", { type: "user", text: "x".repeat(9000) + "\ud83d" }],
  ["a text too deep to be named", nested(70, "x".repeat(9000))],
])("a message too long to be shortened is stored whole: %s", (_, message) => {
  expect(store(message, 1000).line).toBe(JSON.stringify(message));
});

test("what the blobs refuse stays in the line", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  // A file where the root folder should be makes storing a blob fail.
  writeFileSync(blobs, "a file in the folder's place");
  const message = { type: "user", text: "x".repeat(9000) };
  expect(store(message, 1000).line).toBe(JSON.stringify(message));
  expect(warn).toHaveBeenCalled();
  warn.mockRestore();
});

function nested(depth: number, text: string): Message {
  let value: unknown = text;
  for (let level = 0; level < depth; level++) value = { in: value };
  return { type: "user", value };
}

test("a text that was put back and changed is stored as it is now", async () => {
  // The message that comes back still carries its old reference. Stored again after the change, it
  // must get a new one in its place, not a second beside it, or the old text would return.
  const { stored } = store({ type: "user", text: "/old/".repeat(2000) }, 3000);
  const { message } = await codec(3000).hydrate(context, stored);
  message.text = (message.text as string).replaceAll("old", "n");
  const again = store(message, 3000).stored;
  expect((await codec(3000).hydrate(context, again)).message.text).toBe("/n/".repeat(2000));
  expect(again._riziroBlobs).toHaveLength(1);
});

test("a thousand long texts take no longer than one of their length", () => {
  // Together these are 3,000,000 characters against a budget of 1000, and the result has them all
  // uncut. The bound is on the time it takes to come to that.
  const texts = Array.from({ length: 5000 }, (_, index) => String(index).padEnd(600, "x"));
  const time = processorTimeOf(() => expect(store({ type: "user", texts }, 1000).stored.texts).toEqual(texts));
  expect(time).toBeLessThan(2000);
});

/**
 * Well formed, but no blob is stored for it: the cases below are judged by the line alone.
 */
const hash = `sha256:${"0".repeat(64)}`;
const ref = (path: string, more = {}) => ({ path, hash, bytes: 1, chars: 1, ...more });

const line = (refs: unknown) => JSON.stringify({ type: "user", a: { b: "text" }, list: ["text"], _riziroBlobs: refs });

test.each<[name: string, line: string, codes: string[]]>([
  ["no JSON", "{torn", ["INVALID_JSON"]],
  ["a list", "[]", ["INVALID_MESSAGE"]],
  ["another record", '{"role":"user"}', ["INVALID_MESSAGE"]],
  ["no list of references", line({}), ["INVALID_REFS"]],
  ["an empty reference", line([null]), ["INVALID_REF"]],
  ["a path with a gap", line([ref("a..b")]), ["INVALID_REF"]],
  ["a path that begins with a position", line([ref("[0]")]), ["INVALID_REF"]],
  ["a position with a leading zero", line([ref("list[00]")]), ["INVALID_REF"]],
  ["a path out of the message", line([ref("__proto__.type")]), ["INVALID_REF"]],
  ["a path into the references", line([ref("_riziroBlobs[0].path")]), ["INVALID_REF"]],
  ["a short hash", line([ref("a.b", { hash: "sha256:12" })]), ["INVALID_REF"]],
  ["a negative length", line([ref("a.b", { bytes: -1 })]), ["INVALID_REF"]],
  ["a reference inside another", line([ref("a.b"), ref("a.b.c")]), ["OVERLAPPING_REF"]],
  ["a reference around another", line([ref("a.b"), ref("a")]), ["OVERLAPPING_REF"]],
  ["the same reference twice", line([ref("a.b"), ref("a.b")]), ["OVERLAPPING_REF"]],
  ["no text in that place", line([ref("list[1]"), ref("list.length"), ref("a")]), Array(3).fill("INVALID_TARGET")],
])("told and not stored: %s", (_, given, codes) => {
  const parsed = codec(1000).parseStored(context, given);
  // A line with bad references still parses, with its issues told; only the three rows without
  // `_riziroBlobs` are refused. Writing is stricter: `externalizeLine` throws for each row.
  expect([parsed.ok, codesOf(parsed.issues)]).toEqual([given.includes("_riziroBlobs"), codes]);
  expect(() => codec(1000).externalizeLine(context, given)).toThrow(`INVALID_PAYLOAD: ${codes.join(",")}`);
});

test("a text whose blob is gone or altered stays cut, and says so until the same text is stored again", async () => {
  const message = { type: "user", one: "一".repeat(3000), two: "二".repeat(3000) };
  const { stored } = store(message, 1500);
  const [one, two] = (stored._riziroBlobs ?? []).map((entry) => blobPathForHash(entry.hash, blobs));
  rmSync(one!);
  // The file stays in its place and only its content no longer matches its name, so this is told
  // as corrupt, not as missing.
  writeFileSync(two!, "another text");
  const { message: read, issues } = await codec(1500).hydrate(context, stored);
  expect(codesOf(issues)).toEqual(["BLOB_MISSING", "BLOB_CORRUPT"]);
  expect(read).toEqual({ ...stored, _unresolvedBlobs: ["one", "two"] });

  // Storing writes the missing blob and replaces the altered one, since `writeBlob` compares the
  // content. The message read before can then be completed, and its `_unresolvedBlobs` list goes.
  store(message, 1500);
  const whole = await codec(1500).hydrate(context, read);
  expect(whole).toEqual({ message: { ...stored, ...message }, issues: [] });
  if (process.platform !== "win32") expect(statSync(two!).mode & 0o777).toBe(0o600);
});

test.runIf(knowsLinks)("links are refused below the blob root and fine above it", () => {
  const elsewhere = join(folder, "elsewhere");
  mkdirSync(elsewhere);
  symlinkSync(elsewhere, join(folder, "home"));
  const root = join(folder, "home", "blobs");
  const { hash: stored } = writeBlob(root, "text");
  expect(readFileSync(blobPathForHash(stored, join(elsewhere, "blobs")), "utf8")).toBe("text");

  // The seven characters of `sha256:` are skipped, so this is the folder named by the first two
  // digits. It becomes a link inside the root, which `writeBlob` refuses before writing:
  // `elsewhere` still holds only `blobs`.
  rmSync(join(root, stored.slice(7, 9)), { recursive: true });
  symlinkSync(elsewhere, join(root, stored.slice(7, 9)));
  expect(() => writeBlob(root, "text")).toThrow("UNSAFE_BLOB_PATH");
  expect(readdirSync(elsewhere)).toEqual(["blobs"]);
});
