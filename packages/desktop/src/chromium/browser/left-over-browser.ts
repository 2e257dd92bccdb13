import { readFile, readlink, rm, rmdir } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { hostFlag, isOwnBrowser } from "../../own-browser";
import { listWindowsProcesses, runProcess, commandLineOf as windowsCommandLineOf } from "../../processes";

const exitsByItselfMs = 1_000;
const exitLimitMs = 3_000;

/**
 * A browser ends with its host. One that hangs would lock the profile for ever, so it is ended here, but only when its
 * command line says that it is ours and its host is gone. Resolves with whether the profile is free now.
 */
export async function freeProfile(profileDirectory: string): Promise<boolean> {
  const lock = path.join(profileDirectory, "SingletonLock");
  // Windows has no such lock; there a browser never outlives its pipe for long.
  const pid = await lockHolder(lock);
  const start = performance.now();
  for (; pid; await delay(50)) {
    const browser = browserWith(profileDirectory, await commandLineOf(pid));
    if (!browser) break;
    const isOwn = browser.host === process.pid;
    if (!isOwn && (!browser.host || (await commandLineOf(browser.host)))) return false;
    if (performance.now() - start > exitLimitMs) return false;
    if (performance.now() - start > exitsByItselfMs) process.kill(pid, "SIGKILL");
  }
  // The browser takes the lock of a machine that has changed its name for the lock of another machine.
  await rm(lock, { force: true });
  await removeMeetingPlace(profileDirectory);
  return true;
}

/** Ends a browser that has started itself anew: it holds the profile, and nobody can speak with it. */
export async function endStartedAnew(profileDirectory: string): Promise<void> {
  if (process.platform !== "win32") return void (await freeProfile(profileDirectory));
  for (const { pid } of listWindowsProcesses()) {
    const commandLine = windowsCommandLineOf(pid);
    if (!isOwnBrowser(commandLine) || !commandLine.includes(profileDirectory)) continue;
    try {
      process.kill(pid);
    } catch {
      // The browser has ended by itself.
    }
  }
}

/** A browser that was killed leaves a folder among the system's temporary files, where others would have reached it. */
async function removeMeetingPlace(profileDirectory: string): Promise<void> {
  const socket = await readlink(path.join(profileDirectory, "SingletonSocket")).catch(() => undefined);
  if (!socket) return;
  const folder = path.dirname(socket);
  for (const name of ["SingletonSocket", "SingletonCookie"]) await rm(path.join(folder, name), { force: true });
  await rmdir(folder).catch(() => {}); // It has gone, or is not that folder.
}

/**
 * The browser that runs with this profile, and the host that started it when it is ours. Undefined for every other
 * program: after a power cut the process id in the lock soon belongs to one that has nothing to do with it.
 */
export function browserWith(profileDirectory: string, commandLine: string): { host: number | undefined } | undefined {
  if (!`${commandLine} `.includes(`--user-data-dir=${profileDirectory} `)) return undefined;
  const host = Number(commandLine.split(hostFlag)[1]?.split(" ")[0]);
  return { host: host > 0 ? host : undefined };
}

/** The lock is a link whose target reads "<machine>-<process id>". */
async function lockHolder(lock: string): Promise<number | undefined> {
  const target = await readlink(lock).catch(() => "");
  const pid = Number(target.split("-").at(-1));
  return pid > 1 ? pid : undefined;
}

/** Empty when there is no such process, or only what is left of it until its parent takes notice. */
export async function commandLineOf(pid: number): Promise<string> {
  if (process.platform === "linux") {
    const words = await readFile(`/proc/${pid}/cmdline`, "utf8").catch(() => "");
    return words.replaceAll("\0", " ");
  }
  const { stdout } = await runProcess("ps", ["-ww", "-o", "stat=,args=", "-p", String(pid)]);
  return stdout.trim().replace(/^(Z.*|\S+\s*)/, "");
}
