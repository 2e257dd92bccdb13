import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { usableProfile } from "./snap-profile";

test.runIf(process.platform === "linux")("only a snap gets its profile in its own folder", () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-snap-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, "snap"), "");
  // The link resolves to a file called "snap", so the snap's name comes from the link.
  symlinkSync("snap", join(folder, "chromium"));
  // Here the name comes from the `exec` line: "chromium", not the script's own "chromium-browser".
  writeFileSync(join(folder, "chromium-browser"), '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  writeFileSync(join(folder, "other"), '#!/bin/sh\nexec /usr/lib/chromium/chromium "$@"\n');
  const profileOf = (program: string) => usableProfile(join(folder, program), "/home/a/.riziro/browser");
  for (const program of ["chromium", "chromium-browser"]) {
    expect(dirname(profileOf(program))).toBe(join(homedir(), "snap/chromium/common"));
  }
  expect(profileOf("other")).toBe("/home/a/.riziro/browser");
});
