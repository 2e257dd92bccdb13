import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { open, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createSmallDisk } from "../../../../tools/torture/small-disk";
import { needs } from "../../../../tools/testing/needs";
import { knowsLinks } from "../../../../tools/testing/wine";
import { copyEntry, moveEntry } from "./copy-entry";

vi.mock("node:fs/promises", async (load) => {
  const real = await load<typeof import("node:fs/promises")>();
  return { ...real, symlink: vi.fn(real.symlink) };
});

test("a move to a disk that is full can be tried again", async ({ skip }) => {
  const disk = createSmallDisk();
  onTestFinished(() => {
    vi.restoreAllMocks();
    disk.remove();
  });
  skip(!disk.isMounted, "a limit for the size of files would hit the test runner too");
  const home = mkdtempSync(join(tmpdir(), "riziro-move-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  // As long as a name can be.
  const name = "照".repeat(85);
  mkdirSync(join(home, name));
  writeFileSync(join(home, name, "1.txt"), "一");
  writeFileSync(join(home, name, "2.raw"), Buffer.alloc(3 << 20));
  disk.fill(process.pid, 1 << 20);
  const move = () => moveEntry(join(home, name), join(disk.folder, name));

  await expect(move()).rejects.toThrow("ENOSPC");
  expect([readdirSync(disk.folder), readdirSync(join(home, name)).length]).toEqual([["ballast"], 2]);
  disk.makeRoom(process.pid);
  const anyFile = await open(import.meta.filename);
  const flush = vi.spyOn(Object.getPrototypeOf(anyFile) as typeof anyFile, "sync");
  await anyFile.close();
  await move();
  // Two files, their folder, and the one around it under both names: after a power cut nothing else would be left.
  expect(flush).toHaveBeenCalledTimes(5);
  expect([readdirSync(home), readFileSync(join(disk.folder, name, "1.txt"), "utf8")]).toEqual([[], "一"]);
});

test("a linked folder is copied as one also by a person who may make no other links on Windows", async () => {
  needs(knowsLinks, "link");
  const home = mkdtempSync(join(tmpdir(), "riziro-copy-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  mkdirSync(join(home, "project/packages/a"), { recursive: true });
  writeFileSync(join(home, "project/packages/a/index.js"), "1");
  symlinkSync(join(home, "project/packages/a"), join(home, "project/linked"), "junction");
  vi.mocked(symlink).mockRejectedValueOnce(Object.assign(new Error("not permitted"), { code: "EPERM" }));
  await copyEntry(join(home, "project"), join(home, "copy"));
  expect(vi.mocked(symlink).mock.lastCall?.[2]).toBe("junction");
  expect(readFileSync(join(home, "copy/linked/index.js"), "utf8")).toBe("1");
});
