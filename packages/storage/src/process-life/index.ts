import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { uptime } from "node:os";
import { listWindowsProcesses } from "@riziro/desktop/processes";
import { errorCode } from "../files/error-code";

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
    if (process.platform === "win32") return "";
    return process.platform === "linux" ? statusFields(pid)[0]! : askPs("stat", pid);
  } catch {
    return "";
  }
}

/** Milliseconds since the epoch; undefined when the system does not tell. */
export function startTimeOf(pid: number): number | undefined {
  try {
    if (process.platform === "linux") return lastBootTime() + Number(statusFields(pid)[19]) * TICK_MS;
    if (process.platform === "win32") return listWindowsProcesses().find((one) => one.pid === pid)?.startedAt;
    return Date.parse(askPs("lstart", pid)) || undefined;
  } catch {
    return undefined;
  }
}

/** Linux shows programs a hundred ticks in a second, whatever it counts inside. */
const TICK_MS = 10;

/** The fields after the name, which may hold anything. */
function statusFields(pid: number): string[] {
  const status = readFileSync(`/proc/${pid}/stat`, "latin1");
  return status.slice(status.lastIndexOf(")") + 2).split(" ");
}

function askPs(field: string, pid: number): string {
  const env = { ...process.env, LC_ALL: "C" };
  const args = ["-o", `${field}=`, "-p", String(pid)];
  return execFileSync("/bin/ps", args, { encoding: "utf8", timeout: 5000, env }).trim();
}

/** Milliseconds since the epoch. */
export function lastBootTime(): number {
  return Date.now() - uptime() * 1000;
}

export function ownStartTime(): number {
  return Date.now() - process.uptime() * 1000;
}
