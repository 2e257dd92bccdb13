/*
 * Tries the patient file operations on real files while something holds them: an open descriptor,
 * a mounted file system or a second thread with Windows handles. Each case works in a temporary
 * folder of its own. The mount and Windows cases run only where platform and rights allow them.
 */
import { spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { createRequire } from "node:module";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { expect, onTestFinished, test } from "vitest";
import { isOnlyListed, removePatiently, renamePatiently, windowsFolder } from ".";

test("a file takes the place of one that is being read", () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-rename-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [before, next] = [join(folder, "a.json"), join(folder, "a.json.tmp")];
  writeFileSync(before, "old");
  writeFileSync(next, "new");
  // Stays open across the rename: the descriptor belongs to the old file, not to its name, and so
  // must still read "old" afterwards.
  const reader = openSync(before, "r");
  renamePatiently(next, before);
  expect(readFileSync(reader, "utf8")).toBe("old");
  closeSync(reader);
  // The listing also shows that neither a.json.tmp nor a.json.replaced is left behind.
  expect([readFileSync(before, "utf8"), ...readdirSync(folder)]).toEqual(["new", "a.json"]);
});

const canMount = process.platform === "linux" && process.getuid?.() === 0;

test.runIf(canMount)(
  "what is held deep in a folder keeps its removal waiting for a moment only",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "riziro-remove-"));
    const held = join(folder, "1/2/3/4/5/6");
    mkdirSync(held, { recursive: true });
    writeFileSync(join(folder, "1/file"), "");
    // Even root may be refused a mount, in a container for instance; the test then ends without
    // checking anything.
    if (spawnSync("mount", ["-t", "tmpfs", "held", held]).status !== 0) return rmSync(folder, { recursive: true });
    // removePatiently pauses 50, 100 and 200 ms after its first failures, so its fourth attempt,
    // about 350 ms in, comes after this unmount.
    setTimeout(() => spawnSync("umount", [held]), 300);
    await removePatiently(folder);
    expect(existsSync(folder)).toBe(false);
  },
  10_000,
);

/** Holds the new file for a moment, and whatever gets a new name meanwhile. */
const scanner = `
const { next, aside, isHeld, koffi } = require("node:worker_threads").workerData;
const kernel = require(koffi).load("kernel32.dll");
const create = kernel.func("intptr_t CreateFileW(str16, uint32_t, uint32_t, void *, uint32_t, uint32_t, void *)");
const close = kernel.func("int CloseHandle(intptr_t)");
const open = (file) => create(file, 0x80000000, 1, null, 3, 0, null);
const held = [open(next)];
Atomics.store(isHeld, 0, 1);
Atomics.notify(isHeld, 0);
for (const end = Date.now() + 200; Date.now() < end;) if (held.length < 2 || held[1] === -1) held[1] = open(aside);
held.forEach(close);`;

test.runIf(process.platform === "win32")("a virus scanner that looks at each new name takes no file away", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-rename-"));
  const [before, next] = [join(folder, "a.json"), join(folder, "a.json.tmp")];
  writeFileSync(before, "old");
  writeFileSync(next, "new");
  const isHeld = new Int32Array(new SharedArrayBuffer(4));
  const koffi = createRequire(import.meta.url).resolve("koffi");
  const workerData = { next, aside: `${before}.replaced`, isHeld, koffi };
  // Listens for the exit before this thread blocks. The folder can go only when the worker has
  // closed its handles and ended.
  const hasEnded = once(new Worker(scanner, { eval: true, workerData }), "exit");
  onTestFinished(() => hasEnded.then(() => rmSync(folder, { recursive: true })));
  // Blocks until the worker holds the new file, and returns at once if it has already stored 1.
  // renamePatiently blocks this thread too, so the holder must be another one; its 200 ms fit into
  // the pauses, which add up to 635 ms.
  Atomics.wait(isHeld, 0, 0);
  renamePatiently(next, before);
  expect(readFileSync(before, "utf8")).toBe("new");
});

test.runIf(process.platform === "win32")("what Windows tells of files and folders", () => {
  expect(windowsFolder("Profile")).toBe(homedir());
  expect(windowsFolder("Downloads")).toContain(homedir());
  const folder = mkdtempSync(join(tmpdir(), "文件-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Two names of 120 characters each bring the path of the file past 260, the usual Windows limit,
  // which native calls meet unless the path is namespaced.
  const place = join(folder, "很长".repeat(60), "路径".repeat(60));
  mkdirSync(place, { recursive: true });
  const file = join(place, "a.txt");
  // Four bytes, as isOnlyListed answers for a size of 0 before it asks Windows.
  writeFileSync(file, "here");
  // Small files take no block of their own.
  expect(isOnlyListed(file, Object.assign(statSync(file), { blocks: 0 }))).toBe(false);
  renamePatiently(file, join(place, "b.txt"));
});
