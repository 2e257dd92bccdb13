/*
 * Writes a log of three lines for each row and reads it through the filter made from the query.
 * The middle line alone must come back, whether its signs are escaped, in another case, accented
 * or parted by Markdown.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { createPacedReader } from "../files/paced-lines";
import { linesThatMayHold } from "./line-filter";

// One row holds no word of its query: a line with blob references passes too, since its text may
// lie in a blob.
test.each([
  ["量子", "讲讲量子纠缠"],
  ["量子", String.raw`讲讲\u91cf\u5b50`],
  ["量子", String.raw`讲讲\u91CF\u5B50`],
  ["Redis 缓存", "用 REDIS 缓存"],
  ["Été", "l'ÉTÉ"],
  ["한국", String.raw`\uD55C\uad6d`],
  ["𠮷野", String.raw`\ud842\udfb7\u91ce`],
  ["缓存", `{"_riziroBlobs":[]}`],
  ["重要条款", "其中**重要**[条](a/b.md)款"],
  ["(含税)2m2", "（含税）\\n２ ㎡"],
  ["食用油", "\u2edd\u2f64油"],
  ["食用油", String.raw`\u2EDD\u2f64油`],
  ["résumé", "Re\u0301sume"],
])("%s is looked for in %s, and in no line beside it", async (query, text) => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-lines-"));
  onTestFinished(() => removeFolder(folder));
  const path = join(folder, "log.jsonl");
  writeFileSync(path, `第一行 first\n${text}\n最后一行 last\n`);
  const found: string[] = [];
  for await (const { bytes } of createPacedReader()(path, linesThatMayHold(query))) found.push(bytes.toString());
  expect(found).toEqual([text]);
});
