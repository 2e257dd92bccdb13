/*
 * Writes two small logs for each case and checks how `compareLogs` relates the first to the
 * second.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { compareLogs } from "./compare-logs";

// In "1 2 4" beside "1 2 3" the 3 is unknown here and the third ids differ, hence parted; without
// the 4 the own ids are a mere beginning, hence behind.
test.each([
  ["1 2", "1 2", "complete"],
  ["1 2 3", "1 2", "complete"],
  ["1 2", "1 2 3", "behind"],
  ["1 2 4", "1 2 3", "parted"],
  ["1 2 torn", "1 2 3", "behind"],
  ["1 2 3", "1 2 torn", "complete"],
  ["torn", "1 torn", "lost"],
])("a log with %s is beside one with %s: %s", async (own, other, relation) => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-logs-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [here, there] = [own, other].map((ids, place) => {
    const path = join(folder, `${place}.jsonl`);
    // Each computer writes the same message in its own way.
    const lines = ids.split(" ").map((id) => (id === "torn" ? '{"uuid":"x","te' : JSON.stringify({ place, uuid: id })));
    // Even a torn line gets its line break here, so only its broken JSON marks it.
    writeFileSync(path, `${lines.join("\n")}\n`);
    return path;
  });
  expect(await compareLogs(here!, there!)).toBe(relation);
});
