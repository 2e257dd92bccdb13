/*
 * Checks by command line alone which process counts as a browser on a profile, then runs the whole
 * release of a profile against a real process that is no browser.
 */
import { spawn } from "node:child_process";
import { lstat, mkdtemp, rm, symlink } from "node:fs/promises";
import { hostname, tmpdir } from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import { hostFlag } from "../../own-browser";
import { browserWith, freeProfile } from "./left-over-browser";

// The path has to end at a space, so "profile2" does not pass for "profile", while a path at the
// very end still matches.
test.each([
  ["ours", `/usr/bin/chromium --user-data-dir=/home/a/profile ${hostFlag}42 --no-startup-window`, { host: 42 }],
  ["somebody else's browser", "/usr/bin/chromium --x --user-data-dir=/home/a/profile", { host: undefined }],
  ["ours with another profile", `/usr/bin/chromium --user-data-dir=/home/a/profile2 ${hostFlag}42 --x`, undefined],
  ["another program", "/usr/bin/vim /home/a/profile", undefined],
  ["nothing", "", undefined],
])("%s", (_, commandLine, browser) => expect(browserWith("/home/a/profile", commandLine)).toEqual(browser));

test.skipIf(process.platform === "win32")("a program that got the browser's old process id is left alone", async () => {
  const profile = await mkdtemp(path.join(tmpdir(), "riziro-profile-"));
  const lock = path.join(profile, "SingletonLock");
  const program = spawn("sleep", ["60"]);
  try {
    await symlink(`${hostname()}-${program.pid}`, lock);
    expect(await freeProfile(profile)).toBe(true);
    // The link's target names no file, so only `lstat`, which looks at the link itself, can tell
    // whether the lock has gone.
    await expect(lstat(lock)).rejects.toThrow("ENOENT");
    expect(program.exitCode ?? program.signalCode).toBe(null);
  } finally {
    program.kill();
    await rm(profile, { recursive: true });
  }
});
