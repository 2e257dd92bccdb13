/*
 * Tests which root folder is chosen, how a folder of the former name is moved, and which paths
 * follow from a root. The choice is tested with plain values, the move on real folders in a
 * temporary home that is made anew for each test.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { chooseConfigRoot, moveFormerRoot } from "./config-root";
import { resolveSessionStorePaths } from "./layout";

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "riziro-home-"));
  // The move reports its steps on the console, which would clutter the test output.
  for (const level of ["info", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(home, { recursive: true, force: true });
});

// Unknown packaging counts as a release. A chosen path leaves the directory name as it is, an
// empty one counts as unset, and a relative one starts at the working directory.
test.each([
  [true, {}, ".riziro", "/home/a/.riziro"],
  [undefined, {}, ".riziro", "/home/a/.riziro"],
  [false, {}, ".dazedo-dez", "/home/a/.dazedo-dez"],
  [true, { RIZIRO_DEV: "1" }, ".dazedo-dez", "/home/a/.dazedo-dez"],
  [true, { RIZIRO_CONFIG_DIR: "/data/riziro" }, ".riziro", "/data/riziro"],
  [true, { RIZIRO_CONFIG_DIR: "" }, ".riziro", "/home/a/.riziro"],
  [true, { RIZIRO_CONFIG_DIR: "own" }, ".riziro", resolve("own")],
])("packaged %s with %j uses %s at %s", (isPackaged, environment, directoryName, path) => {
  // Both sides go through resolve, so the rows also hold on Windows, where a drive is put in
  // front.
  expect(chooseConfigRoot({ isPackaged, environment, homeDirectory: resolve("/home/a") })).toEqual({
    directoryName,
    path: resolve(path),
  });
});

test("the folder of the former name moves once and never onto another", () => {
  // With nothing to move, no folder may appear either.
  moveFormerRoot(home, ".riziro");
  expect(readdirSync(home)).toEqual([]);

  mkdirSync(join(home, ".welto"));
  writeFileSync(join(home, ".welto", "settings.json"), "{}");
  moveFormerRoot(home, ".riziro");
  expect(readFileSync(join(home, ".riziro", "settings.json"), "utf8")).toBe("{}");
  expect(existsSync(join(home, ".welto"))).toBe(false);

  // The release folder exists by now, so .welto stays where it is; the development folder does
  // not, so .welto-dev moves.
  mkdirSync(join(home, ".welto"));
  mkdirSync(join(home, ".welto-dev"));
  moveFormerRoot(home, ".riziro");
  moveFormerRoot(home, ".dazedo-dez");
  expect(readdirSync(home).sort()).toEqual([".dazedo-dez", ".riziro", ".welto"]);
});

test("graph and harness files follow the sessions", () => {
  // Only sessionsDir is set elsewhere: the graph and harness folders go with it, and the others
  // stay under the root.
  expect(resolveSessionStorePaths(home, { sessionsDir: "/else", sdkConfigDir: "" })).toEqual({
    configDir: home,
    sessionsIndex: join(home, "agent-sessions.json"),
    sessionsDir: "/else",
    blobsDir: join(home, "blobs"),
    graphDir: "/else",
    harnessDir: "/else",
    checkpointsDir: join(home, "agent-checkpoints"),
    rewindDir: join(home, "agent-rewind"),
  });
});
