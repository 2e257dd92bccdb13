import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { uptime } from "node:os";
import { errorCode } from "../files";

/** Whether a process runs. One that has ended and was never collected by its parent does not. */
export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch (error) {
    if (errorCode(error) === "ESRCH") return false; // any other refusal speaks of a living process
  }
  return !/^[ZX]/.test(processState(pid));
}

/** The system's letter for the state of a process, or "" when it does not tell. */
function processState(pid: number): string {
  try {
    if (process.platform === "linux") {
      const status = readFileSync(`/proc/${pid}/stat`, "latin1");
      return status.slice(status.lastIndexOf(")") + 2); // the name before it may hold anything
    }
    if (process.platform === "win32") return "";
    return execFileSync("/bin/ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8", timeout: 2000 }).trim();
  } catch {
    return "";
  }
}

/** Milliseconds since the epoch. */
export function lastBootTime(): number {
  return Date.now() - uptime() * 1000;
}

export function ownStartTime(): number {
  return Date.now() - process.uptime() * 1000;
}
