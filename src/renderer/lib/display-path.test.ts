/*
 * Checks how paths are made readable and how they are parted into a root and the rest.
 */
import { expect, test } from "vitest";
import { legiblePath, splitDisplayPath } from "./display-path";

test("a name in GBK can be read, and marks that would turn it around are seen", () => {
  // The low bytes of the four halves, CE C4 B1 BE, are 文本 in GBK.
  expect(legiblePath("docs/\udcce\udcc4\udcb1\udcbe/🙂.txt")).toBe("docs/文本/🙂.txt");
  expect(legiblePath("图片/\u202etxt.exe")).toBe("图片/[U+202E]txt.exe");
});

// The separator is not always the one in the path: after `~` it is "/" even where backslashes were
// given.
test.each([
  ["~\\notes\\a.md", "~", "notes\\a.md", "/"],
  ["C:/work/a.md", "C:", "work/a.md", "/"],
  ["\\\\server\\share\\a\\b", "\\\\server\\share", "a/b", "\\"],
  ["\\\\server", "\\\\", "", "\\"],
  ["/etc/hosts", "/", "etc/hosts", "/"],
  ["src/a.ts", "", "src/a.ts", "/"],
])("%s begins at %s", (path, root, rest, separator) => {
  expect(splitDisplayPath(path)).toEqual({ root, rest, separator });
});
