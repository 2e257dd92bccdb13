/*
 * Shows which folders a sweep takes and which it leaves. Three copies get different neighbours,
 * their folders are made to look old, and one more write starts the sweep. A neighbour that was
 * brought along and is unchanged goes with its copy; one that somebody wrote or changed keeps the
 * folder.
 */
import { existsSync, mkdtempSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { bringBeside } from "@riziro/storage/files";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { createStagedFiles } from "./staged-files";

test("old copies go with what was brought along, but not with what somebody has saved beside them", async () => {
  const root = mkdtempSync(join(tmpdir(), "staged-"));
  onTestFinished(() => removeFolder(root));
  // A new instance each time starts with lastSweep at 0, so each write sweeps. With a shared one
  // the last write would fall within the 30 minutes and remove nothing.
  const stage = async (name: string) =>
    (await createStagedFiles(root).stage("core", "s", name, Buffer.from(name))).filePath;
  const [report, page, edited] = [await stage("报告.docx"), await stage("页.html"), await stage("改.html")];
  const beside = (copy: string, name: string) => join(dirname(copy), name);
  writeFileSync(beside(report, "报告.pdf"), "打印稿");
  for (const copy of [page, edited]) await bringBeside(copy, "样式/a.css", Buffer.from("a {}"));
  writeFileSync(beside(edited, "样式/a.css"), "b {}");
  // Bringing the file again after somebody's change must not make the folder count as unchanged.
  await bringBeside(edited, "样式/a.css", Buffer.from("c {}"));
  // The sweep goes by the folder's own time, so this comes after all writes: a new entry would
  // renew it.
  for (const copy of [report, page, edited]) utimesSync(dirname(copy), 1, 1);

  await stage("新的.txt");
  // stage does not wait for its sweep, so the test has to.
  await vi.waitUntil(() => !existsSync(dirname(page)));
  expect(existsSync(beside(report, "报告.pdf"))).toBe(true);
  expect(existsSync(beside(edited, "样式/a.css"))).toBe(true);
});
