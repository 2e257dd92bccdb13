/*
 * Checks which command lines count as a browser of the given profile, and that the host's process
 * id is read from them.
 */
import { expect, test } from "vitest";
import { hostFlag, hostOfBrowser } from "./left-over-browser";

// `profile2` must not pass for `profile`: the match needs a space right after the path.
test.each([
  ["ours", `/usr/bin/chromium --user-data-dir=/home/a/profile ${hostFlag}42 --no-startup-window`, 42],
  ["ours with another profile", `/usr/bin/chromium --user-data-dir=/home/a/profile2 ${hostFlag}42 --x`, undefined],
  ["somebody else's browser", "/usr/bin/chromium --user-data-dir=/home/a/profile --x", undefined],
  ["nothing", "", undefined],
])("%s", (_, commandLine, host) => expect(hostOfBrowser(commandLine, "/home/a/profile")).toBe(host));
