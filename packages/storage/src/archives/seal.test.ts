/*
 * Seals and opens real files in a fresh temporary folder, each time with the full key derivation.
 * The first test opens fixed bytes; the second makes its own with pieces of 100 bytes, so that the
 * borders between pieces are reached with little content.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createSeal, unsealFile } from "./seal";

const folder = mkdtempSync(join(tmpdir(), "seal-"));
const at = (name: string) => join(folder, name);

test("what was sealed when a file had one piece only can be opened", async () => {
  const sealed = "UlpSU0VBTDGFlL6HlQ3Rsgk49t4kmuaQvkWF/UVqICgNtYPe06YQl8TVAa1wRM4ggQTUuMQMmSynS9ECGXbR3Vg7+A==";
  writeFileSync(at("former"), Buffer.from(sealed, "base64"));
  await unsealFile(at("former"), at("former.txt"), "从前的口令");
  expect(readFileSync(at("former.txt"), "utf8")).toBe("从前的备份");
});

test("what is longer than the cipher seals at once comes in pieces, none of which can be changed or moved", async () => {
  const pieceBytes = 100;
  const content = Buffer.from(Array.from({ length: 350 }, (_, index) => index % 251));
  const open = async (name: string) => {
    await unsealFile(at(name), at(`${name}.open`), "口令", { pieceBytes });
    return readFileSync(at(`${name}.open`));
  };
  // 0 leaves just the header and one tag, 100 fills a piece without starting another, 101 puts one
  // byte into a second, and 350 makes pieces of 100, 100, 100 and 50.
  for (const length of [0, 100, 101, 350]) {
    const seal = await createSeal("口令", pieceBytes);
    const pieces: Buffer[] = [seal.header];
    // 33 does not divide 100, so the update from 99 to 132 has to be split after its first byte.
    for (let start = 0; start < length; start += 33) {
      pieces.push(seal.update(content.subarray(start, Math.min(start + 33, length))));
    }
    writeFileSync(at(`${length}`), Buffer.concat([...pieces, seal.end()]));
    expect(await open(`${length}`)).toEqual(content.subarray(0, length));
  }

  const sealed = readFileSync(at("350"));
  // The header takes 36 bytes and a full piece 100 + 16 for its tag: 36 to 152, then 152 to 268.
  const [first, second] = [sealed.subarray(36, 152), sealed.subarray(152, 268)];
  const bad = {
    swapped: Buffer.concat([sealed.subarray(0, 36), second, first, sealed.subarray(268)]),
    changed: Buffer.from(sealed).fill(0, 200, 204),
    cut: sealed.subarray(0, 300),
    rest: sealed.subarray(0, 275),
  };
  for (const [name, bytes] of Object.entries(bad)) {
    writeFileSync(at(name), bytes);
    await expect(open(name), name).rejects.toThrow("口令不正确，或者备份文件已损坏");
  }
});
