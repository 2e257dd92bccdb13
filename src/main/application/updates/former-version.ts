/*
 * Finds the earlier version that can be returned to, and starts the program anew as a process that
 * outlives this one.
 */
import { spawn } from "node:child_process";
import { wayBack, type Installation } from "@riziro/storage/installation";
import { DATA_FORMAT } from "@riziro/shared/releases";
import { readRelease } from "./prepare-version";

/** What ran before, and can read the data. */
export function formerVersion(installation: Installation): string | undefined {
  const former = wayBack(installation.choice())?.current;
  const format = former && readRelease(installation, former)?.dataFormat;
  // Without a readable release the format is undefined, Number makes it NaN, and the comparison is
  // false: no way back is offered.
  return former && Number(format) >= DATA_FORMAT ? former : undefined;
}

/** Runs whichever version is chosen. */
export function startAgain({ startCommand: [program, ...args] }: Installation): void {
  spawn(program!, args, { detached: true, stdio: "inherit", windowsHide: true }).unref();
}
