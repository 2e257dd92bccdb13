import { mkdtempSync, realpathSync, renameSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { writeFiles } from "../../../../../tools/sample-repository";
import { workRules } from "./change-rules";
import { watchTree } from "./watch-tree";

test("folders that come, and move, are watched; node_modules never is", async () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "riziro-watch-")));
  writeFiles(root, { "src/node_modules/a/index.js": "" });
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
