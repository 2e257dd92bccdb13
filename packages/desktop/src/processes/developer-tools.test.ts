/*
 * Checks isEmptyStandIn with a given folder in place of the answer of xcode-select, so that it
 * runs on any platform.
 */
import { expect, test } from "vitest";
import { isEmptyStandIn } from "./developer-tools";

test("a Mac's stand-in for git is no git until the developer tools are there", () => {
  const isEmpty = (file: string, folder: string, platform: NodeJS.Platform = "darwin") =>
    isEmptyStandIn(file, platform, () => folder);
  expect(isEmpty("/usr/bin/git", "")).toBe(true);
  expect(isEmpty("/usr/bin/python3", "/Applications/Xcode-gone.app/Contents/Developer")).toBe(true);
  expect(isEmpty("/opt/homebrew/bin/git", "")).toBe(false);
  expect(isEmpty("/usr/bin/ssh", "")).toBe(false);
  expect(isEmpty("/usr/bin/git", "", "linux")).toBe(false);
  // Has to stay last: a folder that exists sets `areThere` for the whole module, and
  // "/usr/bin/git" would no longer count as empty in the cases above.
  expect(isEmpty("/usr/bin/git", import.meta.dirname)).toBe(false);
});
