/*
 * Lays out a real temporary folder with a document and its `.tmp` and `.bak` beside it, then
 * compares what reads return and which files remain. The file system module is wrapped: calls go
 * through until `full.at` names a function, which then throws the chosen code. Tests often open a
 * second document on the same path, so that the answer comes from the disk and not from what the
 * first one remembers. `folder`, `path` and `full` are shared by the tests and set again around
 * each.
 */
import { execFileSync } from "node:child_process";
import * as fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { buildScript, runScript } from "../testing/child-script";
import { createJsonDocument, DocumentRefusal, type StoredDocument } from "./json-document";

/** The next call of this function of the file system finds the disk full; with another code only one call fails. */
const full = vi.hoisted(() => ({ at: "", code: "ENOSPC", flushes: 0 }));
// Vitest lifts this call above the imports, so `full` has to come from `vi.hoisted` to exist by
// then.
vi.mock("node:fs", async (original) => {
  const actual = await original<Record<string, (...args: unknown[]) => unknown>>();
  const guarded = [
    "openSync",
    "writeFileSync",
    "fsyncSync",
    "linkSync",
    "copyFileSync",
    "renameSync",
    "readFileSync",
  ].map((name) => [
    name,
    (...args: unknown[]) => {
      if (name === "fsyncSync") full.flushes++;
      // Several names may stand in `at`, separated by a blank, and all of them fail. An empty `at`
      // matches none.
      if (!full.at.split(" ").includes(name)) return actual[name]!(...args);
      const { code } = full;
      // Cleared before the throw, so that a second attempt gets through; a full disk stays full
      // until the test empties `at`.
      if (code !== "ENOSPC") full.at = "";
      throw Object.assign(new Error(`${code}: refused`), { code });
    },
  ]);
  return { ...actual, ...(Object.fromEntries(guarded) as object) };
});

/**
 * These come from the wrapped module too: while `at` names `readFileSync` or `writeFileSync`, the
 * test's own calls are refused as well.
 */
const { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } = fs;

let folder: string;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-document-"));
  path = join(folder, "data.json");
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(async () => {
  // A test that failed halfway may have left a refusal armed, which would reach into the next one.
  Object.assign(full, { at: "", code: "ENOSPC" });
  vi.restoreAllMocks();
  await removeFolder(folder);
});

interface Data {
  version: number;
}

function openDocument(isReadOnly = false) {
  return createJsonDocument<Data>({
    path,
    isReadOnly,
    parse(stored) {
      // A plain error makes the text count as damaged, as with `[]`; a `DocumentRefusal` would
      // stop the read instead.
      if (typeof stored !== "object" || stored === null || !("version" in stored)) throw new Error("another document");
      return stored as Data;
    },
    initial: () => ({ version: 0 }),
  });
}

const json = (version: number) => JSON.stringify({ version });
/**
 * Works while the folder holds plain files alone: a folder in it would throw, and a pipe would
 * block.
 */
const contents = () =>
  Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), "utf8")]));
const damaged = () => Object.entries(contents()).flatMap(([name, text]) => (name.includes("damaged") ? [text] : []));

interface Case {
  main?: string;
  tmp?: string;
  bak?: string;
  read: [StoredDocument<Data>["state"], version: number];
  /** What the next write leaves behind under other names. */
  setAside?: string[];
}

// With main `{"ver`, `.tmp` 2 and `.bak` 1, the main file is damaged and `.tmp` is tried first, so
// 2 is recovered and `{"ver` set aside. With nothing but a torn `.tmp`, the state is "missing" and
// nothing is set aside, for a first write was cut off. Texts in `setAside` must be in sorted
// order.
test.each<[name: string, files: Case]>([
  ["nothing was ever stored", { read: ["missing", 0] }],
  ["the file is good, a later version was cut off", { main: json(1), tmp: '{"ver', bak: json(0), read: ["stored", 1] }],
  [
    "the file is torn, the next version complete",
    { main: '{"ver', tmp: json(2), bak: json(1), read: ["recovered", 2], setAside: ['{"ver'] },
  ],
  [
    "the file is torn, the previous version good",
    { main: '{"ver', bak: json(1), read: ["recovered", 1], setAside: ['{"ver'] },
  ],
  ["the file is missing, its spares are not", { tmp: "{", bak: json(1), read: ["recovered", 1] }],
  ["the file is empty", { main: " \n", tmp: json(2), read: ["recovered", 2], setAside: [" \n"] }],
  ["the file holds another document", { main: "[]", bak: json(1), read: ["recovered", 1], setAside: ["[]"] }],
  ["the very first write was cut off", { tmp: '{"ver', read: ["missing", 0] }],
  ["nothing can be read", { main: "{a", tmp: "{b", bak: "{c", read: ["damaged", 0], setAside: ["{a", "{b", "{c"] }],
])("%s", (_, { main, tmp, bak, read, setAside = [] }) => {
  for (const [suffix, text] of [
    ["", main],
    [".tmp", tmp],
    [".bak", bak],
  ] as const) {
    if (text !== undefined) writeFileSync(path + suffix, text);
  }
  const before = contents();
  const [state, version] = read;
  // Read-only comes first, while the files are untouched: it must find the same value and repair
  // nothing.
  expect(openDocument(true).read()).toEqual({ state, value: { version } });
  expect(contents()).toEqual(before);

  const document = openDocument();
  expect(document.read()).toEqual({ state, value: { version } });
  // The read before has already put the spare in the file's place, so a fresh document sees
  // nothing unusual.
  if (state === "recovered") expect(openDocument().read()).toEqual({ state: "stored", value: { version } });
  document.write({ version: 9 });
  expect(openDocument().read()).toEqual({ state: "stored", value: { version: 9 } });
  expect(damaged().sort()).toEqual(setAside);
});

test.each(["data.json", "data.json.tmp", "data.json.bak"])("a newer version in %s refuses all, and stays", (name) => {
  writeFileSync(path, json(1));
  // For `data.json` this replaces version 1. For the spares the main file stays good, and they are
  // looked at merely because the document is not settled yet.
  writeFileSync(join(folder, name), json(2));
  const before = contents();
  const document = createJsonDocument<Data>({
    path,
    parse(stored) {
      if ((stored as Data).version !== 1) throw new DocumentRefusal("newer");
      return stored as Data;
    },
    initial: () => ({ version: 1 }),
  });
  expect(() => document.read()).toThrow("newer");
  // The failed read left the document unsettled, so the write looks at the files again and is
  // refused before it replaces anything.
  expect(() => document.write({ version: 1 })).toThrow("newer");
  expect(contents()).toEqual(before);
});

test("a document that refuses damage leaves it to a person; moved away, the previous version takes its place", () => {
  const refusing = { path, parse: (stored: unknown) => stored as Data, initial: () => ({ version: 0 }) };
  const document = createJsonDocument<Data>({ ...refusing, refusesDamaged: true });
  expect(document.read()).toEqual({ state: "missing", value: { version: 0 } });
  document.write({ version: 1 });
  document.write({ version: 2 });
  // A blank file is refused like a torn one, although it is told apart when read.
  for (const text of ["{torn", " "]) {
    writeFileSync(path, text);
    const before = contents();
    expect(() => document.read()).toThrow(DocumentRefusal);
    expect(() => document.write({ version: 3 })).toThrow(DocumentRefusal);
    expect(contents()).toEqual(before);
  }
  rmSync(path);
  // Version 2 went with the removed file; the backup still holds 1.
  expect(document.read()).toEqual({ state: "recovered", value: { version: 1 } });
});

test("a file that another program damages after the first look is no backup", () => {
  const document = openDocument();
  document.write({ version: 1 });
  document.write({ version: 2 });
  writeFileSync(path, "{torn");
  expect(document.read()).toEqual({ state: "recovered", value: { version: 1 } });
  document.write({ version: 3 });
  expect(damaged()).toEqual(["{torn"]);
  // The read had put 1 back as the file, so 1 is what the write of 3 could keep. Had the document
  // still counted as settled, the torn text could have become the backup.
  expect(contents()["data.json.bak"]).toContain("1");
});

test("a write without a look at the file before keeps what it cannot read", () => {
  writeFileSync(path, "{torn");
  openDocument().write({ version: 1 });
  expect(damaged()).toEqual(["{torn"]);
});

// Linking and copying fail together because a refused link alone falls back to a copy, and the
// write would succeed.
test.each(["openSync", "writeFileSync", "fsyncSync", "linkSync copyFileSync", "renameSync"])(
  "a disk that is full at %s leaves the old version readable and is reported",
  (step) => {
    const document = openDocument();
    document.write({ version: 1 });
    document.write({ version: 2 });
    full.at = step;
    expect(() => document.write({ version: 3 })).toThrow("ENOSPC");
    full.at = "";
    expect(openDocument().read()).toEqual({ state: "stored", value: { version: 2 } });
    expect(existsSync(`${path}.tmp`)).toBe(false);
    document.write({ version: 4 });
    expect(openDocument().read().value).toEqual({ version: 4 });
  },
);

test("a recovered document is read even when it cannot be put back, and never written over", () => {
  writeFileSync(path, "{torn");
  writeFileSync(`${path}.bak`, json(1));
  full.at = "renameSync";
  const document = openDocument();
  // The failed repair is logged and the value returned all the same, but the document stays
  // unsettled.
  expect(document.read()).toEqual({ state: "recovered", value: { version: 1 } });
  // So the write must repair first, and fails there, before it makes a new `.tmp`.
  expect(() => document.write({ version: 2 })).toThrow("ENOSPC");
  expect(contents()).toEqual({ "data.json": "{torn", "data.json.bak": json(1) });
});

test("a writer killed at any moment leaves one whole version", async () => {
  // Each version carries 200,000 characters of three bytes, about 600 kB, which gives a kill time
  // to land inside a write. `end` follows the filling, so it matches `version` in a whole
  // document.
  const script = buildScript(
    folder,
    `import { createJsonDocument } from "./files";
     const document = createJsonDocument({ path: process.argv[2], parse: (stored) => stored, initial: () => ({ version: 0 }) });
     const filling = "满".repeat(200_000);
     for (let version = document.read().value.version + 1; ; version++) {
       document.write({ version, filling, end: version });
       if (version % 5 === 0) process.stdout.write(version + "\\n");
     }`,
  );
  let written = 0;
  for (let round = 0; round < 8; round++) {
    const writer = runScript(script, [path]);
    // Listened for before the kill, so that the end of the process cannot be missed.
    const ended = new Promise((resolve) => writer.on("close", resolve));
    await new Promise<void>((resolve) =>
      writer.stdout?.on("data", (data: Buffer) => {
        // One chunk may bring several numbers, as in "5\n10\n"; the last, 10, is the newest write
        // known to have returned.
        written = Number(data.toString().trim().split("\n").at(-1));
        resolve();
      }),
    );
    // Waits of 0 to 21 milliseconds move the kill to different moments of a write.
    await new Promise((resolve) => setTimeout(resolve, round * 3));
    writer.kill("SIGKILL");
    await ended;
    const { state, value } = openDocument().read();
    expect(["stored", "recovered"]).toContain(state);
    expect(value).toMatchObject({ end: value.version });
    // More versions may have followed the last one reported, so this is a lower bound.
    expect(value.version).toBeGreaterThanOrEqual(written);
  }
  expect(damaged()).toEqual([]);
});

test("a folder in the file's place is damage too, and is kept", () => {
  mkdirSync(path);
  writeFileSync(join(path, "note"), "mine");
  openDocument().write({ version: 1 });
  const kept = readdirSync(folder).find((name) => name.includes("damaged"));
  expect(readFileSync(join(folder, kept ?? "", "note"), "utf8")).toBe("mine");
});

test.skipIf(process.platform === "win32")(
  "in a folder that others fill, no pipe holds up the host and no link brings in a file of somebody else's",
  () => {
    const foreign = join(folder, "foreign");
    writeFileSync(foreign, json(7));
    symlinkSync(foreign, `${path}.bak`);
    // Reading a pipe that nobody writes to would wait without end, so the kind of file has to be
    // checked first. The link at `.bak` leads to a valid version 7, which must not be recovered.
    for (const name of [path, `${path}.tmp`]) execFileSync("mkfifo", [name]);
    const document = openDocument();
    expect(document.read()).toEqual({ state: "damaged", value: { version: 0 } });
    document.write({ version: 1 });
    expect([document.read(), readFileSync(foreign, "utf8")]).toEqual([
      { state: "stored", value: { version: 1 } },
      json(7),
    ]);
  },
);

test.each(["EPERM", "EIO", "EACCES"])("a passing %s is no damage: the file is not rolled back", (code) => {
  const document = openDocument();
  document.write({ version: 1 });
  document.write({ version: 2 });
  // The refusal strikes the first read, that of the main file, and is then used up.
  Object.assign(full, { at: "readFileSync", code });
  expect(() => document.read()).toThrow(expect.objectContaining({ code }));
  // Taken for damage, the error would have brought back version 1 from the backup.
  expect(document.read()).toEqual({ state: "stored", value: { version: 2 } });
  expect(damaged()).toEqual([]);
});

test("on Windows a rename is tried again while the file is in use", () => {
  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  Object.assign(full, { at: "renameSync", code: "EBUSY" });
  openDocument().write({ version: 1 });
  expect(openDocument().read().value).toEqual({ version: 1 });
});

test("changes that come together share a flush, and the backup is always a version that has had one", async () => {
  const document = openDocument();
  const add = (version: number) => document.write({ version }, { sharesFlush: true });
  add(1);
  const before = full.flushes;
  for (const version of [2, 3, 4]) add(version);
  expect(full.flushes).toBe(before);
  // Version 1 had its flush and became the backup when 2 was written; 2 and 3 had none, so they
  // did not take its place.
  expect(contents()).toEqual({
    "data.json": expect.stringContaining("4"),
    "data.json.bak": expect.stringContaining("1"),
  });

  document.write({ version: 5 });
  expect(full.flushes).toBeGreaterThan(before);
  add(6);
  expect(contents()["data.json.bak"]).toContain("5");
  // The flush comes with time, so the write is repeated until 6 or an earlier 7 has had one and
  // may become the backup.
  await vi.waitFor(() => {
    add(7);
    expect(contents()["data.json.bak"]).toMatch(/[67]/);
  });
});
