import { readlink, rm } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { runProcess } from "../processes";

/** An unknown flag to the browser; it tells later hosts whose browser this is. */
export const hostFlag = "--riziro-host=";

const exitLimitMs = 2_000;

/**
 * A browser ends with its host. One that hangs would lock the profile for ever, so it is ended here, but only when its
 * command line says that it is ours and its host is gone. Resolves with whether the profile is free now.
 */
export async function freeProfile(profileDirectory: string): Promise<boolean> {
  const lock = path.join(profileDirectory, "SingletonLock");
  // Windows has no such lock; there a browser never outlives its pipe for long.
  const pid = await lockHolder(lock);
  if (pid !== undefined && isRunning(pid)) {
    const { stdout } = await runProcess("ps", ["-ww", "-o", "args=", "-p", String(pid)]);
    const host = hostOfBrowser(stdout, profileDirectory);
    if (host === undefined || isRunning(host)) return false;
    process.kill(pid, "SIGKILL");
    for (const end = Date.now() + exitLimitMs; isRunning(pid); await delay(20)) if (Date.now() > end) return false;
  }
  // The browser takes the lock of a machine that has changed its name for the lock of another machine.
  await rm(lock, { force: true });
  return true;
}

/** The host that started this browser for this profile; undefined for every other program. */
export function hostOfBrowser(commandLine: string, profileDirectory: string): number | undefined {
  if (!commandLine.includes(`--user-data-dir=${profileDirectory} `)) return undefined;
  const host = Number(commandLine.split(hostFlag)[1]?.split(" ")[0]);
  return Number.isInteger(host) && host > 0 ? host : undefined;
}

/** The browser's lock is a link whose target reads "<machine>-<process id>". */
async function lockHolder(lock: string): Promise<number | undefined> {
  try {
    const pid = Number((await readlink(lock)).split("-").at(-1));
    return Number.isInteger(pid) && pid > 1 ? pid : undefined;
  } catch {
    return undefined;
  }
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
