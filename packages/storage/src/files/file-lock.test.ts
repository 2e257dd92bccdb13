/*
 * Drives `whileFileLocked` through real lock files, with the traces of other holders forged by
 * hand: a text, a modification time or a process number. Where a lock must hold, a wait of 30 ms
 * ends in `FileLockTimeout`; where it may be taken over, the work runs. The folder is new for each
 * test, so no lock outlives its test.
 */
import { spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createSmallDisk } from "../../../../tools/torture/small-disk";
import { FileLockTimeout, whileFileLocked } from "./file-lock";

let folder: string;
let lock: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-lock-"));
  lock = join(folder, ".lock");
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test("work runs one after another and leaves no lock, also when it fails", async () => {
  const steps: string[] = [];
  const work = (name: string) => async () => {
    steps.push(`${name} begins`);
    await new Promise((resolve) => setTimeout(resolve, 5));
    steps.push(`${name} ends`);
    // The first work fails on purpose: the second must still get its turn.
    if (name === "a") throw new Error("broken");
    return readFileSync(lock, "utf8");
  };
  const [first, second] = await Promise.allSettled(["a", "b"].map((name) => whileFileLocked(lock, work(name))));
  expect(steps).toEqual(["a begins", "a ends", "b begins", "b ends"]);
  expect([first, second]).toMatchObject([
    { status: "rejected" },
    { value: expect.stringContaining(`"pid":${process.pid},`) },
  ]);
  expect(existsSync(lock)).toBe(false);
});

test("another's lock is waited for, taken over when it is old, and never removed by who lost it", async () => {
  // This text is no JSON, so nothing tells whether its holder lives, and only its age counts.
  writeFileSync(lock, "1 1\n");
  await expect(whileFileLocked(lock, () => {}, { timeoutMs: 30, pollMs: 5 })).rejects.toThrow(FileLockTimeout);
  expect(readFileSync(lock, "utf8")).toBe("1 1\n");

  // One second after 1970 is far beyond the 10 seconds of `staleMs`. The work then overwrites the
  // lock, which no longer equals the mark and so is left alone at the end.
  utimesSync(lock, 1, 1);
  await whileFileLocked(lock, () => writeFileSync(lock, "another's"));
  expect(readFileSync(lock, "utf8")).toBe("another's");
  expect(readdirSync(folder)).toEqual([".lock"]);
});

test("a clock that is set back prolongs no wait, and a lock from before that is old", async () => {
  writeFileSync(lock, "1 1\n");
  let now = Date.now();
  // Each look at the clock goes back a second. The deadline runs on `performance.now()` and still
  // comes, and the few looks within 30 ms keep the lock's apparent age below 10 seconds.
  const clock = vi.spyOn(Date, "now").mockImplementation(() => (now -= 1000));
  onTestFinished(() => clock.mockRestore());
  await expect(whileFileLocked(lock, () => {}, { timeoutMs: 30, pollMs: 5 })).rejects.toThrow(FileLockTimeout);
  clock.mockRestore();
  const later = Date.now() / 1000 + 3600;
  utimesSync(lock, later, later);
  await whileFileLocked(lock, () => {}, { timeoutMs: 30, pollMs: 5 });
});

test("the lock of a process that was killed is taken over at once, unless that ran on another machine", async () => {
  // `spawnSync` returns when the process has ended, so its number belongs to a holder that is
  // gone.
  const { pid } = spawnSync(process.execPath, ["--version"]);
  const takeOver = (host: string) => {
    writeFileSync(lock, JSON.stringify({ pid, host }));
    return whileFileLocked(lock, () => "taken", { timeoutMs: 30, pollMs: 5 });
  };
  await expect(takeOver("elsewhere")).rejects.toThrow(FileLockTimeout);
  expect(await takeOver(hostname())).toBe("taken");
});

test("a lock that never got its holder's mark is taken over, unless that is just being written", async () => {
  for (const remains of ["", "\0\0\0\0"]) {
    writeFileSync(lock, remains);
    await expect(whileFileLocked(lock, () => {}, { timeoutMs: 30, pollMs: 5 })).rejects.toThrow(FileLockTimeout);
    // Two seconds are more than the one second granted to an unmarked lock, but less than
    // `staleMs`, so only the missing mark can explain the takeover.
    const before = Date.now() / 1000 - 2;
    utimesSync(lock, before, before);
    expect(await whileFileLocked(lock, () => "taken", { timeoutMs: 30, pollMs: 5 })).toBe("taken");
  }
});

test("a full disk leaves no lock behind", async ({ skip }) => {
  const disk = createSmallDisk();
  onTestFinished(disk.remove);
  skip(!disk.isMounted, "a limit for the size of files would hit the test runner too");
  disk.fill(process.pid, 0);
  // If the file can be created but its mark finds no room, `take` removes it before it passes the
  // error on.
  await expect(whileFileLocked(join(disk.folder, ".lock"), () => {})).rejects.toThrow("ENOSPC");
  expect(existsSync(join(disk.folder, ".lock"))).toBe(false);
});
