/*
 * Checks the scratch pad through its message handlers, with an in-memory desktop but real files.
 * Each test gets its own temporary folder, and pages save and load by the same messages that
 * windows send. The cases cover merging of concurrent changes, unreadable files, exports and
 * links. Several windows are played by one page, since a merge depends only on the stored text,
 * the new text and its base.
 */
import { mkdtempSync, readFileSync, readlinkSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { registerScratchPadHandlers } from "./handlers";
import { createScratchPad } from "./scratch-pad";
import { knowsLinks } from "../../../../../tools/testing/wine";

let root: string;
let path: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-pad-"));
  path = join(root, "scratch-pad.md");
  // Handlers log exports and failures, which would clutter the test output.
  for (const level of ["info", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true, force: true });
});

async function openPage() {
  const desktop = createMemoryDesktop();
  const changed = vi.fn();
  registerScratchPadHandlers(desktop, createScratchPad({ path, changed }));
  const { page } = await desktop.windows.open({ address: "app:///" });
  return { desktop, page, changed };
}

test("the pad is empty until something is saved, also by a window that closes", async () => {
  const { page, changed } = await openPage();
  expect(await page.call("scratch-pad:load")).toBe("");
  expect(await page.call("scratch-pad:save", "买牛奶", "")).toBe(true);
  expect(page.callSync("scratch-pad:save-sync", "买牛奶和面包", "买牛奶")).toBe(true);
  expect(await page.call("scratch-pad:save", "买牛奶和面包", "买牛奶和面包")).toBe(true);
  expect(await page.call("scratch-pad:load")).toBe("买牛奶和面包");
  // Three saves but two changes: the last one equals what is stored, so it returns before writing
  // or announcing anything.
  expect(changed).toHaveBeenCalledTimes(2);
});

// Columns are the base, what each window saves from it, and the merged result. In the second row
// both change "一", neither version begins the other, and so both lines stay, the stored one first.
test.each([
  ["other lines", "一\n二\n三", "一 甲\n二\n三", "一\n二\n三\n四", "一 甲\n二\n三\n四"],
  ["the same line", "一\n二", "一 甲\n二", "一 乙\n二", "一 甲\n一 乙\n二"],
  ["an empty pad", "", "甲", "乙", "甲\n乙"],
  ["a line that the other one deleted", "一\n二\n三", "一\n三", "一\n二\n三\n四", "一\n三\n四"],
])("two windows that change %s erase nothing of each other", async (_, base, first, second, merged) => {
  const { page } = await openPage();
  // Saved without a base, so this becomes the common start of both windows.
  await page.call("scratch-pad:save", base);
  await page.call("scratch-pad:save", first, base);
  await page.call("scratch-pad:save", second, base);
  expect(await page.call("scratch-pad:load")).toBe(merged);
  // The second window goes on from what it has saved, before it has seen the merged text.
  await page.call("scratch-pad:save", `${second}\n尾`, second);
  expect(await page.call("scratch-pad:load")).toBe(`${merged}\n尾`);
});

test.each<[where: string, write: (text: string) => string]>([
  ["below it", (text) => `${text}\n别处写的`],
  ["above it", (text) => `别处写的\n${text}`],
  ["over it, with what it had read before", () => "今\n别处写的"],
])("a line that is being typed stays one when another program writes %s", async (_, write) => {
  const { page } = await openPage();
  let base = "";
  for (const typed of ["今", "今天", "今天天", "今天天气", "今天天气很好"]) {
    await page.call("scratch-pad:save", typed, base);
    // Each save names the previous one as its base, as a window does that never reads the pad
    // again.
    base = typed;
    // The other program writes between two saves, so the next one, "今天天" on base "今天", meets a
    // changed file.
    if (typed === "今天") writeFileSync(path, write(typed));
  }
  const lines = (await page.call("scratch-pad:load")).split("\n");
  // Sorted, because the other line may end up on either side. In the third case the stored "今" is
  // no longer the base "今天", but it begins "今天天" and is therefore dropped as an earlier state of
  // that line.
  expect(lines.toSorted()).toEqual(["今天天气很好", "别处写的"]);
});

test("a pad that cannot be read is not an empty one, and nothing is written over it", async () => {
  // The first byte can only continue a UTF-8 character, not start one, so the strict decoder
  // throws.
  const bytes = Buffer.from([0xb2, 0xdd, 0xb8, 0xe5]);
  writeFileSync(path, bytes);
  const { page, changed } = await openPage();
  await expect(page.call("scratch-pad:load")).rejects.toThrow("不是 UTF-8 文本");
  // A save loads the stored text first, so it fails before it reaches the writing.
  expect(await page.call("scratch-pad:save", "新的")).toBe(false);
  expect(page.callSync("scratch-pad:save-sync", "新的")).toBe(false);
  expect(readFileSync(path)).toEqual(bytes);
  expect(changed).not.toHaveBeenCalled();
});

test("the text is exported to where a person chose, and nowhere else", async () => {
  const { desktop, page } = await openPage();
  const chosen = join(root, "导出.md");
  await expect(page.call("scratch-pad:export", "# 标题", chosen)).rejects.toThrow("请先选择导出位置");
  expect(await page.call("scratch-pad:choose-export-path")).toBeNull();
  desktop.dialogs.answerNext("saveFile", chosen);
  // The dialog's answer counts, not the name that the page suggested.
  expect(await page.call("scratch-pad:choose-export-path", "../导出.md")).toBe(chosen);
  expect(await page.call("scratch-pad:export", "# 标题", root, "导出.md")).toBe(chosen);
  expect(readFileSync(chosen, "utf8")).toBe("# 标题");

  // This path lies below the file just exported, so no folder can be made for it; choosing it is
  // allowed, and only the export fails.
  desktop.dialogs.answerNext("saveFile", join(chosen, "里面.md"));
  const impossible = await page.call("scratch-pad:choose-export-path");
  await expect(page.call("scratch-pad:export", "# 标题", impossible!)).rejects.toThrow("已经有同名的文件");
});

test.skipIf(!knowsLinks)("a pad that is a link stays one", async () => {
  const target = join(root, "notes.md");
  writeFileSync(target, "旧", { mode: 0o644 });
  // A relative link, which has to be resolved from the folder it lies in and not from the working
  // directory.
  symlinkSync("notes.md", path);
  const { page } = await openPage();
  await page.call("scratch-pad:save", "新");
  expect([readlinkSync(path), readFileSync(target, "utf8"), statSync(target).mode & 0o777]).toEqual([
    "notes.md",
    "新",
    0o644,
  ]);
});
