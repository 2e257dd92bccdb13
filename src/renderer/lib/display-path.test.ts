import { expect, test } from "vitest";
import { legiblePath, splitDisplayPath } from "./display-path";

test("a name in GBK can be read", () => {
  expect(legiblePath("docs/\udcce\udcc4\udcb1\udcbe/🙂.txt")).toBe("docs/文本/🙂.txt");
});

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
