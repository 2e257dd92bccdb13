/*
 * Tries watchTree on real temporary folders, and watchedFrom on plain paths. The helper opens a
 * watch with the folder rules for work folders and gathers the reported paths in a list, which the
 * tests search. Reports arrive some time after a write, so the tests wait for them, and two write
 * anew on each try because a folder may not be watched yet at the first.
 */
import { mkdtempSync, realpathSync, renameSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { watchesTrees } from "../../../../../tools/testing/wine";
import { writeFiles } from "../../../../../tools/sample-repository";
import { workRules } from "./change-rules";
import { watchedFrom, watchTree } from "./watch-tree";

function start(files: Record<string, string> = {}) {
  // The temporary folder can itself be reached through a link, as on macOS, so its real path is
  // used throughout.
  const root = realpathSync(mkdtempSync(join(tmpdir(), "riziro-watch-")));
  writeFiles(root, files);
  const heard: string[] = [];
  const watch = watchTree(root, {
    skipsFolder: workRules.skipsFolder,
    changed: (path) => heard.push(path),
    failed() {},
  });
  onTestFinished(async () => {
    // The watch ends first, so removing the folder is not reported.
    watch.close();
    await removeFolder(root);
  });
  return { root, heard, watch };
}

// The folder "/别的" counts as already watched in each row, but only the last root lies in it and is
// served from there. For the second row the path is cut before ".riziro", which leaves "/项目".
test.each([
  ["/项目/.riziro", "win32", "/项目"],
  ["/项目/.riziro/sessions/1", "win32", "/项目"],
  ["/项目/.git", "darwin", "/项目/.git"],
  ["/项目/src", "win32", "/项目/src"],
  ["/别的/src/a", "win32", "/别的"],
] as const)("%s is watched on %s from %s, so that its project can be renamed", (root, platform, top) => {
  expect(watchedFrom(resolve(root), [resolve("/别的")], platform)).toBe(resolve(top));
});

test.runIf(process.platform === "linux")(
  "as on Windows, one watch serves all that is followed in a project",
  async () => {
    // Must come before start, because watchTree reads the platform when it is called.
    vi.spyOn(process, "platform", "get").mockReturnValue("win32");
    const { root, heard, watch } = start({ ".riziro/sessions/1/a.txt": "", "b.txt": "" });
    const ofSession: string[] = [];
    // Its root lies in the folder already watched, so it joins that watcher and hears "a.txt"
    // without the leading folders.
    const session = watchTree(join(root, ".riziro/sessions/1"), {
      skipsFolder: () => false,
      changed: (path) => ofSession.push(path),
      failed() {},
    });
    onTestFinished(session.close);
    const write = () => writeFiles(root, { ".riziro/sessions/1/a.txt": "x", "b.txt": "x" });
    await vi.waitUntil(() => (write(), heard.includes("b.txt") && ofSession.includes("a.txt")));
    expect(ofSession).not.toContain("b.txt");
    // The shared watcher must outlive its first user, as the session still listens.
    watch.close();
    // Emptied, so that what was gathered before cannot satisfy the next wait.
    ofSession.length = 0;
    await vi.waitUntil(() => (write(), ofSession.includes("a.txt")));
  },
);

test.runIf(watchesTrees)("folders that come, and move, are watched; node_modules never is", async () => {
  const { root, heard } = start({ "src/node_modules/a/index.js": "" });
  const isHeard = (path: string) =>
    vi.waitUntil(() => {
      // Each try also writes into node_modules, so a watch there would have something to report.
      writeFiles(root, { "src/node_modules/a/index.js": "x", [path]: "x" });
      return heard.includes(path);
    });

  await isHeard("src/new/deep/a.txt");
  renameSync(join(root, "src/new"), join(root, "moved"));
  await isHeard("moved/deep/b.txt");
  // The last pattern catches a file in the moved folder reported under its old name.
  expect(heard.filter((path) => /node_modules\/|new\/deep\/b/.test(path))).toEqual([]);
});

test("of more changes than the system can name, it is told that anything may have changed", async () => {
  const { root, heard } = start();
  const names = Array.from({ length: 1000 }, (_, index) => `a file that was installed ${index}.js`);
  writeFiles(root, Object.fromEntries(names.map((name) => [name, ""])));
  // Either one empty path or all 1000 names will do; losing some in silence will not.
  await vi.waitUntil(() => heard.includes("") || names.every((name) => heard.includes(name)));
});
