import {
  closeSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { isOnlyListed, renamePatiently, windowsFolder } from ".";

test("a file takes the place of one that is being read", () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-rename-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [before, next] = [join(folder, "a.json"), join(folder, "a.json.tmp")];
  writeFileSync(before, "old");
  writeFileSync(next, "new");
  const reader = openSync(before, "r");
  renamePatiently(next, before);
  expect(readFileSync(reader, "utf8")).toBe("old");
  closeSync(reader);
  expect([readFileSync(before, "utf8"), ...readdirSync(folder)]).toEqual(["new", "a.json"]);
});

test.runIf(process.platform === "win32")("what Windows tells of files and folders", () => {
  expect(windowsFolder("Profile")).toBe(homedir());
  expect(windowsFolder("Downloads")).toContain(homedir());
  const folder = mkdtempSync(join(tmpdir(), "文件-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const place = join(folder, "很长".repeat(60), "路径".repeat(60));
  mkdirSync(place, { recursive: true });
  const file = join(place, "a.txt");
  writeFileSync(file, "here");
  // Small files take no block of their own.
  expect(isOnlyListed(file, Object.assign(statSync(file), { blocks: 0 }))).toBe(false);
  renamePatiently(file, join(place, "b.txt"));
});
