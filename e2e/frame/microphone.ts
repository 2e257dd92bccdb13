import { chmodSync, writeFileSync } from "node:fs";
import path from "node:path";
import { findBrowser } from "@riziro/desktop/chromium";

/** The browser of this machine with a microphone that always hears something. Returns the program to start. */
export function browserWithMicrophone(folder: string, sound?: string): string {
  const flags = [
    "--use-fake-device-for-media-stream",
    ...(sound ? [`--use-file-for-fake-audio-capture=${sound}`] : []),
  ];
  const program = path.join(folder, "browser-with-microphone");
  writeFileSync(program, `#!/bin/sh\nexec "${findBrowser().path}" "$@" ${flags.join(" ")}\n`);
  chmodSync(program, 0o755);
  return program;
}
