/*
 * Calls saveFiles on real temporary folders and checks the names left on disk and the number of
 * flushes. The helper that saves one file also proves that the reported name is the only entry in
 * the folder.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { saveFiles } from "./file-drop";

// Without this, the platform faked in the Windows test would still hold in the test after it.
afterEach(() => void vi.restoreAllMocks());

async function savedAs(filename: string): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "riziro-drop-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const [saved] = await saveFiles(folder, { files: [{ filename, data: Buffer.from("甲") }] });
  expect(readdirSync(folder)).toEqual([saved!.filename]);
  return saved!.filename;
}

// The long names are cut by UTF-8 bytes: 78 characters of three bytes plus ".pdf" make 238, and 60
// emoji of four bytes make 240.
test.each([
  ["../../合同.txt", "合同.txt"],
  ["C:\\Windows\\a.txt", "a.txt"],
  ["..", "file"],
  ["a\n- b.txt", "a_- b.txt"],
  [`${"关于通知".repeat(30)}.pdf`, `${"关于通知".repeat(30).slice(0, 78)}.pdf`],
  [`${"😀".repeat(100)}`, "😀".repeat(60)],
])("%j from outside is saved as %j", async (filename, name) => {
  expect(await savedAs(filename)).toBe(name);
});

test("on Windows a name is none of a device, nor of a part of another file", async () => {
  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  expect(await savedAs("会议 10:30?.txt")).toBe("_会议 10_30_.txt");
});

test("a file that was confirmed survives a power cut, and so does its name", async () => {
  const anyFile = await open(import.meta.filename);
  const flush = vi.spyOn(Object.getPrototypeOf(anyFile) as typeof anyFile, "sync");
  await anyFile.close();
  await savedAs("合同.pdf");
  // One sync is the file's own, the other that of its folder, which holds the name.
  expect(flush).toHaveBeenCalledTimes(2);
});
