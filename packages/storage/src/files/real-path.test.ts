/*
 * Checks where paths really lead, and whether one lies within another, on a real tree of links and
 * on plain strings. The first test runs the resolver for many paths against the one for a single
 * path, since the two look for links in different ways and must agree. The others set or pass the
 * platform, so that rules of macOS and Windows are tested elsewhere too.
 */
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, parse, sep } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../../tools/testing/wine";
import { isWithin, offDataVolume, realPathOf, realPathsOf, stepsWithin } from "./real-path";

test.runIf(knowsLinks)(
  "many paths lead where each alone does, through links and to what is not there yet",
  async () => {
    const root = realpathSync(mkdtempSync(join(tmpdir(), "riziro-real-")));
    onTestFinished(() => removeFolder(root));
    mkdirSync(join(root, "a/b"), { recursive: true });
    symlinkSync("a", join(root, "near"));
    symlinkSync(join(root, "near/b"), join(root, "a/far"));
    // The goal counts from `a`, where the link lies, so `near/nowhere/d` becomes `not/yet/d`
    // although neither folder exists.
    symlinkSync("../not/yet", join(root, "a/nowhere"));
    // Leads to itself: after 40 links the name is taken as it stands, which gives `loop/x`.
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
    // The last path ends early at `/proc/self` and has no goal under `root`, so it is left out
    // here.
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

const [one, two] = ["/用户/Jos\u00e9", "/用户/Jose\u0301"];
// The platform is read at each call and can be mocked, but the separator is fixed by the real
// system.
test.runIf(sep === "/").each([
  [one, `${one}/.ssh/id`, "linux darwin win32"],
  [one, one, "linux darwin win32"],
  ["/", one, "linux darwin win32"],
  [one, `${two}/.ssh/id`, "darwin"],
  [two, `${one}/.ssh/id`, "darwin"],
  [one, `${one.toUpperCase()}/.ssh/id`, "darwin win32"],
  [one, `${two.toUpperCase()}/.ssh/id`, "darwin"],
  // Only looks like it, or begins like it.
  [one, "/用户/Jose/.ssh/id", ""],
  ["/用户/Jose", two, ""],
  [one, `${one}s`, ""],
  [`${one}/a`, one, ""],
])("%s holds %s on: %s", (folder, path, systems) => {
  const platform = vi.spyOn(process, "platform", "get");
  onTestFinished(() => platform.mockRestore());
  for (const system of ["linux", "darwin", "win32"] as const) {
    platform.mockReturnValue(system);
    expect(isWithin(folder, path), system).toBe(systems.includes(system));
  }
});

test("the way into a folder is the same however the folder is spelled", () => {
  const [folder, other] = [join(one, "项目"), join(two.toUpperCase(), "项目")];
  // Names are counted, not compared: the folder has three, so what remains starts at the fourth.
  expect(stepsWithin(folder, join(other, "a", "B"))).toEqual(["a", "B"]);
  expect(stepsWithin(folder, other)).toEqual([]);
  expect(stepsWithin(parse(folder).root, folder)).toHaveLength(3);
});
