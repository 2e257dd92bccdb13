/*
 * Tests packing files into a zip, sealing it with a pass phrase and opening it again. Each test
 * gets a new temporary folder, to which `at` resolves names, so a listing of that folder shows
 * just what the test left behind. `archive` runs the usual course of opening, filling, ending and
 * finishing, and `textsIn` reads the outcome with fflate, independently of the writer under test.
 */
import { appendFileSync, mkdtempSync, readdirSync, readFileSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { unzipSync } from "fflate";
import { beforeEach, expect, test } from "vitest";
import { createZipWriter, isSealed, openArchiveFile, unsealFile, type ZipWriter } from ".";

let folder: string;
const at = (name: string) => join(folder, name);
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), "archives-"))));

/**
 * The writer must end before the file is finished. On failure the file is dropped and the error
 * thrown on, so that tests can check both the error and what is left on disk.
 */
async function archive(fill: (writer: ZipWriter) => Promise<unknown>, passphrase?: string, signal?: AbortSignal) {
  const file = await openArchiveFile(at("out.zip"), passphrase);
  try {
    const writer = createZipWriter(file, { signal });
    await fill(writer);
    await writer.end();
    await file.finish();
  } catch (error) {
    await file.drop();
    throw error;
  }
}
/**
 * Pairs instead of an object, so that comparing them checks the order of the entries too.
 */
const textsIn = (path: string) =>
  Object.entries(unzipSync(readFileSync(path))).map(([name, bytes]) => [name, Buffer.from(bytes).toString()]);

test("files, logs and texts can be read again; a missing file costs only itself", async () => {
  // Seven bytes in UTF-8 for each line, 2.8 MB in all.
  const large = "一行\n".repeat(400_000);
  writeFileSync(at("大.txt"), large);
  writeFileSync(at("小.png"), "png");
  // The last line breaks off in the middle and is expected to be cut away, back to the line break
  // before it. The next file also lacks a final line break, but its last line is whole JSON and
  // has to stay.
  writeFileSync(at("log.jsonl"), '{"a":1}\n{"b":2}\n{"c"');
  writeFileSync(at("whole.jsonl"), '{"a":1}\n{"b":2}');
  const failed: string[] = [];
  await archive(async (writer) => {
    const names = ["大.txt", "gone", "小.png", "log.jsonl", "whole.jsonl"];
    const files = names.map((name) => ({ path: at(name), name: `x/${name}`, isLog: name.endsWith("l") }));
    await writer.addFiles(files, ({ name }) => failed.push(name));
    await writer.addBytes("", "empty.json");
  });
  expect(failed).toEqual(["x/gone"]);
  expect(textsIn(at("out.zip"))).toEqual([
    ["x/大.txt", large],
    ["x/小.png", "png"],
    ["x/log.jsonl", '{"a":1}\n{"b":2}\n'],
    ["x/whole.jsonl", '{"a":1}\n{"b":2}'],
    ["empty.json", ""],
  ]);
});

test("a large file that changes while it is packed is left out, and the others stay readable", async () => {
  writeFileSync(at("grows"), Buffer.alloc(3_000_000));
  writeFileSync(at("shrinks"), Buffer.alloc(3_000_000));
  writeFileSync(at("quiet"), "still");
  const failed: string[] = [];
  const file = await openArchiveFile(at("out.zip"));
  // The files are changed once, at the first report of bytes, when packing is already under way.
  let isChanged = false;
  const writer = createZipWriter(file, {
    onBytes() {
      if (isChanged) return;
      isChanged = true;
      appendFileSync(at("grows"), "more");
      truncateSync(at("shrinks"), 2_000_000);
    },
  });
  const files = ["grows", "shrinks", "quiet"].map((name) => ({ path: at(name), name }));
  await writer.addFiles(files, ({ name }, { message }) => failed.push(`${name}: ${message}`));
  await writer.end();
  await file.finish();
  // What had been cut before it was opened is whole as it is.
  expect(failed[0]).toBe("grows: 文件在备份时一直在变化");
  // Only the last entry is compared, since whether "shrinks" gets in depends on when it was
  // opened.
  expect(textsIn(at("out.zip")).at(-1)).toEqual(["quiet", "still"]);
});

// The entry count in a zip's end record has 16 bits, and its highest value, 65,535, says that the
// real count is in the zip64 records.
test("65,535 entries need the large form, and can be read", async () => {
  await archive(async (writer) => {
    for (let count = 0; count < 65_535; count += 1) await writer.addBytes("", `${count}.png`);
  });
  const bytes = readFileSync(at("out.zip"));
  // The end record takes 22 bytes and the zip64 locator before it 20, so the locator's signature
  // starts 42 bytes from the end.
  expect(bytes.readUInt32LE(bytes.length - 42)).toBe(0x07064b50);
  expect(Object.keys(unzipSync(bytes))).toHaveLength(65_535);
});

test("only the pass phrase opens a sealed archive, and nothing else is left of a failure", async () => {
  await archive((writer) => writer.addBytes("秘密", "a.txt"), "口令口令");
  const sealed = readFileSync(at("out.zip"));
  // A plain zip shows the names of its entries, so the name must not be found in the sealed bytes.
  expect([await isSealed(at("out.zip")), sealed.includes("a.txt")]).toEqual([true, false]);
  await unsealFile(at("out.zip"), at("plain.zip"), "口令口令");
  expect(textsIn(at("plain.zip"))).toEqual([["a.txt", "秘密"]]);

  // All these attempts write to "bad.zip", whose absence from the last listing shows that none
  // left output behind.
  const open = (name: string, passphrase = "口令口令") => unsealFile(at(name), at("bad.zip"), passphrase);
  await expect(open("out.zip", "别的")).rejects.toThrow("口令不正确");
  for (const place of [10, 30, 40, sealed.length - 1]) {
    // A fresh copy each time, so that just one bit differs from the intact archive.
    const damaged = Buffer.from(sealed);
    damaged[place]! ^= 1;
    writeFileSync(at("damaged"), damaged);
    await expect(open("damaged")).rejects.toThrow("口令不正确，或者备份文件已损坏");
  }
  writeFileSync(at("short"), sealed.subarray(0, 51));
  await expect(open("short")).rejects.toThrow("备份文件不完整");
  await expect(open("plain.zip")).rejects.toThrow("不是加密的备份文件");
  // Sorted because the order in which a folder is listed is not guaranteed.
  expect(readdirSync(folder).sort()).toEqual(["damaged", "out.zip", "plain.zip", "short"]);
});

test("a cancelled one leaves the file that was there", async () => {
  writeFileSync(at("out.zip"), "old");
  const stop = new AbortController();
  const packing = archive(
    async (writer) => {
      await writer.addBytes("x", "x");
      // Stops between two entries, when the first has already been handed to the writer.
      stop.abort();
      await writer.addBytes("y", "y");
    },
    undefined,
    stop.signal,
  );
  await expect(packing).rejects.toThrow(expect.objectContaining({ name: "AbortError" }));
  // Neither a partial file beside the old one nor a change to its content may remain.
  expect([readdirSync(folder), readFileSync(at("out.zip"), "utf8")]).toEqual([["out.zip"], "old"]);
});
