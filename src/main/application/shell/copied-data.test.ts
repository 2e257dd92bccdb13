/*
 * Plays launches on two computers, with one temporary folder and a copy of it, and checks which of
 * them open a dialog.
 */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { layoutOf } from "@riziro/storage/root";
import { expect, onTestFinished, test } from "vitest";
import { copyFolder } from "../../../../tools/testing/copy-folder";
import { tellPersonOfCopy } from "./copied-data";

test("who copies their data to a new computer hears once there what both do now", () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-copied-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const [office, home] = [join(folder, "office"), join(folder, "home")];
  function start(root: string, computer: string): string[] {
    const { dialogs } = createMemoryDesktop();
    tellPersonOfCopy({ dialogs, layout: layoutOf(root), listStandby: () => ["定时任务「日报」"], computer });
    return dialogs.asked("showMessage").map(({ text }) => text);
  }
  mkdirSync(office);
  // A network gives the computer another name, and nothing was copied.
  for (const computer of ["办公室", "办公室", "bogon"]) expect(start(office, computer)).toEqual([]);
  // The copy brings the list of places along but has an inode of its own, so the next start
  // matches neither computer nor folder.
  copyFolder(office, home);
  // The list names only bogon by now, since a start in the same folder replaces the entry before
  // it.
  expect(start(home, "家里")).toEqual([expect.stringMatching(/定时任务「日报」[^]*「bogon」/)]);
  expect(start(home, "家里")).toEqual([]);
  expect(start(office, "办公室")).toEqual([]);
});
