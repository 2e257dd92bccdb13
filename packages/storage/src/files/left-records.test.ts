/*
 * Writes a whole or torn list to disk and compares the ids that `leftRecords` finds, in their
 * order.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { leftRecords } from "./left-records";

const isNamed = (value: object): value is { id: string; name: string } => "id" in value && "name" in value;
const list = {
  version: 1,
  list: [
    { id: "a", name: '甲 "}{', inner: { id: "x", name: "" } },
    { id: "b", name: "乙\\" },
  ],
};
const text = JSON.stringify(list, null, 2);

// Cutting 12 characters takes the closing brace of `b`, so `a` remains. Starting at 40 loses the
// opening brace of `a`, so its inner `x` becomes outermost.
test.each([
  ["whole, with records that are none", JSON.stringify({ list: [null, "x", {}, ...list.list, { id: "c" }] }), "ab"],
  ["cut off", text.slice(0, -12), "a"],
  ["without its beginning", text.slice(40), "xb"],
  ["overwritten in a part", text.replace('"甲', "\0\0\0"), "xb"],
  ["nothing", "", ""],
])("a list that is %s still tells what it holds whole", (_, content, ids) => {
  const path = join(mkdtempSync(join(tmpdir(), "riziro-list-")), "list.json");
  writeFileSync(path, content);
  // The `.bak` does not exist and counts as empty.
  expect([...leftRecords([`${path}.bak`, path], isNamed).keys()].join("")).toBe(ids);
});
