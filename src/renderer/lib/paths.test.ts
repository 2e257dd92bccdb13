import { expect, test } from "vitest";
import { afterMove, namesApart } from "./paths";

test.each([
  ["/项目/资料", "/项目/存档", "/项目/资料/一月/表.xlsx", "/项目/存档/一月/表.xlsx"],
  ["/项目/资料", "/项目/存档", "/项目/资料/", "/项目/存档/"],
  ["/项目/资料", "/项目/存档", "/项目/资料库/", "/项目/资料库/"],
  // The name of a folder alone does not tell which system it is on.
  ["C:\\项目\\资料", "C:\\项目\\存档", "C:\\项目\\资料/", "C:\\项目\\存档\\"],
  // git names files with the other slash.
  ["C:\\项目\\资料", "C:\\项目\\存档", "C:/项目/资料/表.xlsx", "C:\\项目\\存档\\表.xlsx"],
])("when %s becomes %s, %s is %s", (from, to, path, now) => expect(afterMove({ from, to }, path)).toBe(now));

test("files of one name are told apart by their folders, and others have only their name", () => {
  const paths = [
    "/p/src/a/index.ts",
    "/p/src/b/index.ts",
    "/p/b/index.ts",
    "/p/index.ts",
    "C:\\p\\表.xlsx",
    "/p/",
    "/",
  ];
  const names = namesApart(paths);
  expect(paths.map((path) => names.get(path))).toEqual([
    "a/index.ts",
    "src/b/index.ts",
    "b/index.ts",
    "index.ts",
    "表.xlsx",
    "p",
    "/",
  ]);
});
