import { mkdirSync, mkdtempSync, realpathSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../../tools/testing/wine";
import { offDataVolume, realPathOf, realPathsOf } from "./real-path";

test.runIf(knowsLinks)(
  "many paths lead where each alone does, through links and to what is not there yet",
  async () => {
    const root = realpathSync(mkdtempSync(join(tmpdir(), "riziro-real-")));
    onTestFinished(() => removeFolder(root));
    mkdirSync(join(root, "a/b"), { recursive: true });
    symlinkSync("a", join(root, "near"));
    symlinkSync(join(root, "near/b"), join(root, "a/far"));
    symlinkSync("../not/yet", join(root, "a/nowhere"));
    symlinkSync("loop", join(root, "loop"));
    const leads = {
      "a/b/c": "a/b/c",
      "near/far/c": "a/b/c",
      "near/nowhere/d": "not/yet/d",
      "near/far/../far/..": "a",
      "missing/../near/x": "a/x",
      "loop/x": "loop/x",
      "/proc/self/environ": undefined,
    };
    const paths = Object.keys(leads).map((path) => (path.startsWith("/") ? path : `${root}/${path}`));
    const found = await realPathsOf(paths);
    expect(found).toEqual(await Promise.all(paths.map(realPathOf)));
    expect(found.slice(0, -1)).toEqual(Object.values(leads).flatMap((goal) => (goal ? join(root, goal) : [])));
  },
);

test.each([
  ["/System/Volumes/Data/Users/wang/.ssh/id", "/Users/wang/.ssh/id"],
  ["/system/volumes/data/private/etc", "/private/etc"],
  ["/System/Volumes/Data", "/"],
  // There is no other way to these.
  ["/System/Volumes/Data/work/a", "/System/Volumes/Data/work/a"],
  ["/System/Volumes/Database", "/System/Volumes/Database"],
])("on macOS %s is %s", (path, place) => {
  expect(offDataVolume(path, "darwin")).toBe(place);
  expect(offDataVolume(path, "linux")).toBe(path);
});
