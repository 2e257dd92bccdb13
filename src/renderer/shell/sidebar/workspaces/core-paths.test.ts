/*
 * Checks the path helpers with Windows and POSIX input: crumbs carry full paths, names are trimmed
 * before they are judged, and a bare drive gains its backslash.
 */
import { expect, test } from "vitest";
import { normalizeDriveRoot, splitPathCrumbs, validateProjectName } from "./core-paths";

test.each([
  ["C:\\Users\\me", ["C:", "C:\\Users", "C:\\Users\\me"]],
  ["/home//me", ["/home", "/home/me"]],
  ["/", []],
])("the steps to %s", (path, places) => expect(splitPathCrumbs(path).map((each) => each.path)).toEqual(places));

test("names and drives", () => {
  // 121 characters is one over the limit.
  const names = [" .. ", "a".repeat(121), "a/b", " 报告 "];
  expect(names.map(validateProjectName)).toEqual([
    "项目名称不能是 . 或 ..",
    "项目名称过长",
    "项目名称不能包含路径分隔符",
    undefined,
  ]);
  expect(["D:", "/x"].map(normalizeDriveRoot)).toEqual(["D:\\", "/x"]);
});
