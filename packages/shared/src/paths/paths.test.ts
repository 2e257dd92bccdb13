/*
 * Tries path segments that must be refused with a certain message or handed back unchanged, and
 * the rewriting of drive folders for Windows.
 */
import { expect, test } from "vitest";
import { assertSafePathSegment, withDriveLetter } from ".";

// The first fault that fits gives the message, so the order of the patterns counts.
test.each([
  [undefined, "不能为空"],
  [3, "不能为空"],
  ["", "不能为空"],
  ["..", "包含非法路径片段"],
  [".", "包含非法路径片段"],
  ["a/b", "包含非法路径片段"],
  ["..\\up", "包含非法路径片段"],
  ["/etc", "包含非法路径片段"],
  ["C:up", "不允许使用绝对路径"],
  ["tab\there", "包含非法控制字符"],
  ["cut\u0000off", "包含非法控制字符"],
  ["name.", "不能以点或空格结尾"],
  ["name ", "不能以点或空格结尾"],
  ["CON", "使用了 Windows 保留设备名"],
  ["nul.txt", "使用了 Windows 保留设备名"],
  ["Lpt1", "使用了 Windows 保留设备名"],
])("%j is refused: %s", (value, fault) => {
  expect(() => assertSafePathSegment(value, "Skill slug")).toThrow(`Skill slug ${fault}`);
});

// The last value has its accents as separate characters: the patterns see the composed form, but
// the caller gets the typed one. "com10" passes because a reserved name must end after one digit.
test.each(["code-standards", "数据分析", ".context", "..data", "console", "com10", "e\u0301te\u0301"])(
  "%j is returned as it was typed",
  (value) => expect(assertSafePathSegment(value, "Skill slug")).toBe(value),
);

// A drive is one letter with a slash or the end behind it, so "/cd" stays a folder.
test.each([
  ["/c/Users/王/a.md", "c:/Users/王/a.md"],
  ["/mnt/d", "d:/"],
  ["/cd/a.md", "/cd/a.md"],
  ["src/c/a.md", "src/c/a.md"],
])("%j as git's shell writes it is %j on Windows, and what it says elsewhere", (path, onWindows) => {
  expect([withDriveLetter(path, "win32"), withDriveLetter(path, "linux")]).toEqual([onWindows, path]);
});
