/*
 * Writes archives to a real disk and reads them back, with fflate as an independent reader or with
 * `unpackArchive` where refusals and damage matter. Each test gets a fresh folder, which `at`
 * looks up when it is called, so paths can be made only once a test is running. `archive` and
 * `put` write a sound out.zip there; tests of bad input then change its bytes in place, directly
 * or through `doctor`, before unpacking it. Listings of the folder show whether temporary or
 * half-written files were left.
 */
import { appendFileSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "esbuild";
import { unzipSync } from "fflate";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import {
  createPortableNames,
  createZipWriter,
  isSealed,
  openArchiveFile,
  startPackingThreads,
  unpackArchive,
  unsealFile,
  type ZipWriter,
} from ".";

let folder: string;
const at = (name: string) => join(folder, name);
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), "archives-"))));

async function archive(
  fill: (writer: ZipWriter) => Promise<unknown>,
  passphrase?: string,
  options?: Parameters<typeof createZipWriter>[1],
) {
  const file = await openArchiveFile(at("out.zip"), passphrase);
  try {
    const writer = createZipWriter(file, options);
    await fill(writer);
    await writer.end();
    // The writer has to end first: `finish` flushes, closes and renames the file, after which
    // nothing can be added.
    await file.finish();
  } catch (error) {
    // Removes the temporary file; the error is thrown on so that a test can still expect it.
    await file.drop();
    throw error;
  }
}
const textsIn = (path: string) =>
  Object.entries(unzipSync(readFileSync(path))).map(([name, bytes]) => [name, Buffer.from(bytes).toString()]);

async function startThreads() {
  // The bundle lands in the test's own folder, so each test that uses threads builds its own.
  const outfile = at("packing.mjs");
  const entry = join(import.meta.dirname, "packing-program.ts");
  await build({ entryPoints: [entry], outfile, bundle: true, platform: "node", format: "esm" });
  const threads = startPackingThreads(outfile, 2);
  onTestFinished(threads.end);
  return threads;
}

test.each([
  ["here", () => undefined],
  ["in threads", startThreads],
])(
  "files, logs and texts that were packed %s can be read again; a missing file costs only itself",
  async (_, start) => {
    const threads = await start();
    // A line takes 7 bytes in UTF-8, two letters of 3 and the line feed, which makes 2.8 million
    // bytes.
    const large = "一行\n".repeat(400_000);
    writeFileSync(at("大.txt"), large);
    writeFileSync(at("小.png"), "png");
    // This log stops in the middle of a record, and the broken last line is expected to be
    // dropped. The next one lacks just its final line feed, and its last record has to stay.
    writeFileSync(at("log.jsonl"), '{"a":1}\n{"b":2}\n{"c"');
    writeFileSync(at("whole.jsonl"), '{"a":1}\n{"b":2}');
    const failed: string[] = [];
    await archive(
      async (writer) => {
        const names = ["大.txt", "gone", "小.png", "log.jsonl", "whole.jsonl"];
        const files = names.map((name) => ({ path: at(name), name: `x/${name}`, isLog: name.endsWith("l") }));
        await writer.addFiles(files, ({ name }) => failed.push(name));
        await writer.addBytes("", "empty.json");
      },
      undefined,
      { threads },
    );
    expect(failed).toEqual(["x/gone"]);
    // Entries come in the order in which they were asked for, with threads as without, though the
    // first is by far the largest.
    expect(textsIn(at("out.zip"))).toEqual([
      ["x/大.txt", large],
      ["x/小.png", "png"],
      ["x/log.jsonl", '{"a":1}\n{"b":2}\n'],
      ["x/whole.jsonl", '{"a":1}\n{"b":2}'],
      ["empty.json", ""],
    ]);
  },
);

test("a large file that is changed while others are packed comes as it is then, and one that never rests is left out", async () => {
  const names = ["grows", "longer", "restless", "quiet"];
  for (const name of names.slice(0, 3)) writeFileSync(at(name), Buffer.alloc(3_000_000));
  writeFileSync(at("quiet"), "still");
  const failed: string[] = [];
  const file = await openArchiveFile(at("out.zip"));
  let isChanged = false;
  const writer = createZipWriter(file, {
    onBytes() {
      // Grows at every call, so that it is never found at rest, while the flag below lets the
      // other two change once. The writes are synchronous, so each change is complete before
      // packing goes on.
      appendFileSync(at("restless"), "more");
      if (isChanged) return;
      isChanged = true;
      appendFileSync(at("grows"), "more");
      writeFileSync(at("longer"), Buffer.alloc(4_000_000));
    },
  });
  const files = names.map((name) => ({ path: at(name), name }));
  await writer.addFiles(files, ({ name }, { message }) => failed.push(`${name}: ${message}`));
  await writer.end();
  await file.finish();
  expect(failed).toEqual(["restless: 文件在备份时一直在变化"]);
  // The four added letters make 3,000,004 of the first, and the second has its new length rather
  // than the 3,000,000 it began with.
  expect(textsIn(at("out.zip")).map(([name, text]) => [name, text!.length])).toEqual([
    ["grows", 3_000_004],
    ["longer", 4_000_000],
    ["quiet", 5],
  ]);
});

// 65,535 is the highest number that the 16-bit count of a ZIP's end record holds, and there it
// means that the real count stands in the ZIP64 record.
test("65,535 entries need the large form, and can be read", async () => {
  await archive(async (writer) => {
    for (let count = 0; count < 65_535; count += 1) await writer.addBytes("", `${count}.png`);
  });
  const bytes = readFileSync(at("out.zip"));
  // Without a comment the end record takes the last 22 bytes, and the ZIP64 locator the 20 before
  // it: its signature begins 42 bytes from the end.
  expect(bytes.readUInt32LE(bytes.length - 42)).toBe(0x07064b50);
  expect(Object.keys(unzipSync(bytes))).toHaveLength(65_535);
});

test("only the pass phrase opens a sealed archive, and nothing else is left of a failure", async () => {
  await archive((writer) => writer.addBytes("秘密", "a.txt"), "口令口令");
  const sealed = readFileSync(at("out.zip"));
  // The names of the entries must not be readable either, not just their contents.
  expect([await isSealed(at("out.zip")), sealed.includes("a.txt")]).toEqual([true, false]);
  await unsealFile(at("out.zip"), at("plain.zip"), "口令口令");
  expect(textsIn(at("plain.zip"))).toEqual([["a.txt", "秘密"]]);

  const open = (name: string, passphrase = "口令口令") => unsealFile(at(name), at("bad.zip"), passphrase);
  await expect(open("out.zip", "别的")).rejects.toThrow("口令不正确");
  // Flips one bit at a time in a fresh copy, from near the front to the very last byte, so that no
  // failure can come from an earlier change.
  for (const place of [10, 30, 40, sealed.length - 1]) {
    const damaged = Buffer.from(sealed);
    damaged[place]! ^= 1;
    writeFileSync(at("damaged"), damaged);
    await expect(open("damaged")).rejects.toThrow("口令不正确，或者备份文件已损坏");
  }
  writeFileSync(at("short"), sealed.subarray(0, 51));
  await expect(open("short")).rejects.toThrow("备份文件不完整");
  await expect(open("plain.zip")).rejects.toThrow("不是加密的备份文件");
  // Every failed attempt was to write bad.zip. Its absence, and that of any temporary name, shows
  // that they cleaned up; the other files are the test's own.
  expect(readdirSync(folder).sort()).toEqual(["damaged", "out.zip", "plain.zip", "short"]);
});

test("a cancelled one leaves the file that was there", async () => {
  writeFileSync(at("out.zip"), "old");
  const stop = new AbortController();
  const packing = archive(
    async (writer) => {
      await writer.addBytes("x", "x");
      // Stops between two entries, when the temporary file already exists. The old out.zip
      // survives because it is replaced only by the rename in `finish`.
      stop.abort();
      await writer.addBytes("y", "y");
    },
    undefined,
    { signal: stop.signal },
  );
  await expect(packing).rejects.toThrow(expect.objectContaining({ name: "AbortError" }));
  expect([readdirSync(folder), readFileSync(at("out.zip"), "utf8")]).toEqual([["out.zip"], "old"]);
});

const put = (...names: string[]) =>
  archive(async (writer) => {
    // The content repeats the name, so that after renaming it still tells which entry a file came
    // from.
    for (const name of names) await writer.addBytes(`content of ${name}`, name);
  });
/** Changes a field of each entry in the directory. */
function doctor(change: (header: Buffer, index: number) => void): void {
  const bytes = readFileSync(at("out.zip"));
  // Finds each header of the central directory by its signature; latin1 makes every letter one
  // byte. A header has 46 fixed bytes, so the search goes on behind them, until `indexOf` gives
  // -1.
  for (let place = 0, index = 0; (place = bytes.indexOf("PK\u0001\u0002", place, "latin1")) >= 0; place += 46) {
    // `subarray` shares its memory with `bytes`, so what `change` writes is in the file that is
    // saved below.
    change(bytes.subarray(place), index++);
  }
  writeFileSync(at("out.zip"), bytes);
}
const refused = async (message: string) => {
  await expect(unpackArchive(at("out.zip"), at("in/side"))).rejects.toThrow(message);
  // Nothing was written, there or beside it.
  expect(
    readdirSync(folder, { recursive: true }).filter(
      (name) => name !== "out.zip" && name !== "in" && name !== "in/side",
    ),
  ).toEqual([]);
};

test.each([
  ["../out", "非法路径"],
  ["a/../../out", "非法路径"],
  ["..\\out", "非法路径"],
  ["/etc/x", "非法路径"],
  ["C:/x", "非法路径"],
  ["\\\\server\\x", "非法路径"],
  ["a/./b", "非法路径"],
  ["a\0b", "非法路径"],
  ["a:b", "Windows 非法路径字符"],
  ["a./b", "尾随点或空格"],
  ["x/nul .txt", "保留设备名"],
  ["", "空路径"],
])("an archive with the name %j is refused as a whole", async (name, message) => {
  // The sound entry comes first, so unpacking one by one would already have written it when the
  // bad name turned up.
  await put("good.txt", name);
  await refused(message);
});

test("links, doubled names, shared bodies and locked entries are refused before anything is written", async () => {
  // The first letter of the second name is full-width: it differs from the others in bytes but not
  // after compatibility normalization and folding of case.
  await put("a.txt", "Ａ.txt", "A.TXT");
  await refused("重复条目");
  await put("a.txt", "b.txt");
  // The upper half of the external attributes is the Unix mode, here that of a symbolic link. It
  // is multiplied because `<<` would give a negative number, which `writeUInt32LE` rejects.
  doctor((header) => header.writeUInt32LE(0o120777 * 2 ** 16, 38));
  await refused("链接");
  await put("a.txt", "b.txt");
  // Field 42 is where the entry's local header begins; with 0 in both, they share the body of the
  // first.
  doctor((header) => header.writeUInt32LE(0, 42));
  await refused("互相重叠");
  await put("a.txt");
  // Bit 0 of the flags marks an encrypted entry.
  doctor((header) => header.writeUInt16LE(1, 8));
  await refused("加密条目");
  writeFileSync(at("out.zip"), "nothing of the kind");
  await refused("无效的迁移文件");
});

test("of what is larger than it claims comes no more than that", async () => {
  await put("a.bin", "b.txt");
  // Field 24 is the size after unpacking. The first entry now claims 4 bytes, so of "content of
  // a.bin" just "cont" may come out.
  doctor((header, index) => index === 0 && header.writeUInt32LE(4, 24));
  const { names, warnings } = await unpackArchive(at("out.zip"), at("in"));
  expect([names, warnings.length, readFileSync(at("in/a.bin"), "utf8")]).toEqual([["a.bin", "b.txt"], 1, "cont"]);
});

test("of a damaged entry stays what can be had, with a warning", async () => {
  await put("图/一.png", "b.txt");
  const bytes = readFileSync(at("out.zip"));
  // Turns the n into an o without changing any length, so the checksum alone can show it. The
  // search works because this content lies in the archive uncompressed.
  bytes[bytes.indexOf("content of") + 2]! ^= 1;
  writeFileSync(at("out.zip"), bytes);
  const { names, warnings } = await unpackArchive(at("out.zip"), at("in"));
  expect(names).toEqual(["图/一.png", "b.txt"]);
  expect(warnings).toEqual(["校验和不匹配，内容可能损坏: 图/一.png"]);
  // `length` counts each of the two Chinese letters as one where UTF-8 needs three bytes, hence
  // the 4 more.
  expect(readFileSync(at("in/图/一.png"))).toHaveLength("content of 图/一.png".length + 4);
  expect(statSync(at("in/图/一.png")).mtimeMs).toBeLessThan(statSync(at("in/b.txt")).mtimeMs);
  expect(readFileSync(at("in/b.txt"), "utf8")).toBe("content of b.txt");
});

test.each([5_000, 60_000])(
  "wherever a bit of a log with %i lines has flipped, what lies before it is there",
  async (lines) => {
    const log = Array.from(
      { length: lines },
      (_, index) => `{"line":${index},"of":${(index * 7_919) % 10_007}}\n`,
    ).join("");
    await archive((writer) => writer.addBytes(log, "a/log.jsonl"));
    const whole = readFileSync(at("out.zip"));
    // Field 20 of the directory header is the compressed size.
    const size = whole.readUInt32LE(whole.indexOf("PK\u0001\u0002", 0, "latin1") + 20);
    for (let step = 1; step < 40; step++) {
      const bytes = Buffer.from(whole);
      const place = Math.floor((size * step) / 40);
      // The compressed data begins behind the 30 fixed bytes of the local header and the name. The
      // bit changes with the step, so that all eight positions are tried.
      bytes[30 + "a/log.jsonl".length + place]! ^= 1 << (step % 8);
      writeFileSync(at("damaged.zip"), bytes);
      const { names, warnings } = await unpackArchive(at("damaged.zip"), at(`${step}`));
      expect([names, warnings.length]).toEqual([["a/log.jsonl"], 1]);
      expect(statSync(at(`${step}/a/log.jsonl`)).mtimeMs).toBe(0);
      const text = readFileSync(at(`${step}/a/log.jsonl`), "latin1");
      // Past the end of a shortened text the index gives undefined, so the first lost letter
      // counts as a difference.
      const same = [...log].findIndex((letter, index) => text[index] !== letter);
      // Up to a tenth of the log may be lost before the damage: with the flip halfway, at step 20,
      // more than 0.4 of it must be intact.
      expect(same / log.length).toBeGreaterThan(step / 40 - 0.1);
    }
  },
);

test("names that other systems cannot have, or take for each other, get ones that lie side by side everywhere", () => {
  const portableNameOf = createPortableNames();
  // The order matters, since each name is taken from those that follow: 10:30 gets `_10_30.md`
  // first, and the file really called that has to move to -2. Both files in `Fix` must land in the
  // same renamed folder.
  const given = {
    "w/a.md": "w/a.md",
    "w/10:30.md": "w/_10_30.md",
    "w/_10_30.md": "w/_10_30-2.md",
    "w/aux": "w/_aux",
    "w/dot.": "w/_dot_",
    "w/x\\y": "w/_x_y",
    "w/A.md": "w/A-2.md",
    "w/\u00e9": "w/\u00e9",
    "w/e\u0301": "w/e\u0301-2",
    "w/fix": "w/fix",
    "w/Fix/one": "w/Fix-2/one",
    "w/Fix/two": "w/Fix-2/two",
  };
  expect(Object.fromEntries(Object.keys(given).map((name) => [name, portableNameOf(name)]))).toEqual(given);
});

test("an archive in which some disks could not tell two names apart is unpacked for whoever wants both", async () => {
  await put("Fix", "fix", "fix-2");
  await refused("重复条目");
  const { names, originalNames } = await unpackArchive(at("out.zip"), at("in"), { keepsTwins: true });
  // The second takes `fix-2`, so the entry that had this name moves on in turn.
  expect(names.map((name) => [name, readFileSync(at(`in/${name}`), "utf8")])).toEqual([
    ["Fix", "content of Fix"],
    ["fix-2", "content of fix"],
    ["fix-2-2", "content of fix-2"],
  ]);
  expect([...originalNames]).toEqual([
    ["fix-2", "fix"],
    ["fix-2-2", "fix-2"],
  ]);
});
