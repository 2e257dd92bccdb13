import { expect, test } from "vitest";
import { splitDisplayPath } from "./display-path";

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
