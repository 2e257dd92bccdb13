import { spawn, spawnSync } from "node:child_process";
import { windowsProgram } from "./find-program";

/**
 * Ends a program and what it started: politely at first, by force when the program is gone or its time is up.
 * Resolves when the program has exited.
 */
export async function endTree(pid: number, exited: Promise<unknown>, tidyUpMs: number): Promise<void> {
  if (process.platform === "win32") {
    // Where it is forbidden or fails, at least the program itself can be ended.
    const endAlone = () => void signal(pid, "SIGKILL");
    spawn(taskkill(), taskkillArguments([pid]), { stdio: "ignore", windowsHide: true })
      .on("error", endAlone)
      .on("exit", (code) => code === 0 || endAlone());
  } else {
    signalGroup(pid, "SIGTERM");
    await Promise.race([exited, timeUp(tidyUpMs)]);
    signalGroup(pid, "SIGKILL");
  }
  await exited;
}

/** For when nothing can be waited for, as at the end of the host. */
export function endTreesNow(pids: readonly number[]): void {
  if (pids.length === 0) return;
  if (process.platform === "win32") {
    spawnSync(taskkill(), taskkillArguments(pids), { stdio: "ignore", windowsHide: true });
  } else {
    // No force here: a program that is cut off in the middle may leave its locks behind.
    for (const pid of pids) signalGroup(pid, "SIGTERM");
  }
}

/** Whether an exited program has left others behind that can still be ended through its id. */
export function hasTree(pid: number): boolean {
  return process.platform !== "win32" && signalGroup(pid, 0);
}

function taskkillArguments(pids: readonly number[]): string[] {
  return ["/F", "/T", ...pids.flatMap((pid) => ["/PID", String(pid)])];
}

const taskkill = () => windowsProgram("taskkill.exe");

/** False when nobody of the group is left. */
const signalGroup = (pid: number, name: NodeJS.Signals | 0) => signal(-pid, name);

function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, name);
  } catch {
    return false;
  }
}

function timeUp(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms).unref());
}
