import { mkdtempSync, realpathSync, renameSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { watchesTrees } from "../../../../../tools/testing/wine";
import { writeFiles } from "../../../../../tools/sample-repository";
import { workRules } from "./change-rules";
import { watchedFrom, watchTree } from "./watch-tree";

function start(files: Record<string, string> = {}) {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "riziro-watch-")));
  writeFiles(root, files);
  const heard: string[] = [];
  const watch = watchTree(root, {
    skipsFolder: workRules.skipsFolder,
    changed: (path) => heard.push(path),
    failed() {},
  });
  onTestFinished(async () => {
    watch.close();
    await removeFolder(root);
  });
  return { root, heard };
}

test("on Windows a project can be renamed while the data in it is watched", () => {
  expect(watchedFrom("/项目/.riziro", "win32")).toEqual({ folder: "/项目", prefix: ".riziro/" });
  expect(watchedFrom("/项目/src", "win32")).toEqual({ folder: "/项目/src", prefix: "" });
  expect(watchedFrom("/项目/.git", "darwin")).toEqual({ folder: "/项目/.git", prefix: "" });
});

test.runIf(watchesTrees)("folders that come, and move, are watched; node_modules never is", async () => {
  const { root, heard } = start({ "src/node_modules/a/index.js": "" });
  const isHeard = (path: string) =>
    vi.waitUntil(() => {
      writeFiles(root, { "src/node_modules/a/index.js": "x", [path]: "x" });
      return heard.includes(path);
    });

  await isHeard("src/new/deep/a.txt");
  renameSync(join(root, "src/new"), join(root, "moved"));
  await isHeard("moved/deep/b.txt");
  expect(heard.filter((path) => /node_modules\/|new\/deep\/b/.test(path))).toEqual([]);
});

test("of more changes than the system can name, it is told that anything may have changed", async () => {
  const { root, heard } = start();
  const names = Array.from({ length: 1000 }, (_, index) => `a file that was installed ${index}.js`);
  writeFiles(root, Object.fromEntries(names.map((name) => [name, ""])));
  await vi.waitUntil(() => heard.includes("") || names.every((name) => heard.includes(name)));
});
