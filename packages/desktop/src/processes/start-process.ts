import { spawn, type ChildProcess } from "node:child_process";
import { existsSync } from "node:fs";
import type { Readable, Writable } from "node:stream";
import { endTree, endTreesNow, hasTree } from "./end-tree";
import type { Environment } from "./find-program";
import { launchOf } from "./launch";
import type { Job } from "./windows";

export interface ProcessPlace {
  cwd?: string;
  /** The whole environment of the program; the host's own when absent. */
  env?: Environment;
}

export interface StartOptions extends ProcessPlace {
  /** The program can read it once from file descriptor 3. Unlike a variable, it is not passed on to others. */
  secret?: string;
  /** On Windows: it and all that it starts belong to this one. */
  job?: Job | undefined;
}

export interface ProcessExit {
  /** Null when a signal ended the program. */
  exitCode: number | null;
  signal: NodeJS.Signals | null;
}

/** A running program that belongs to us. It ends with the host at the latest. */
export interface OwnedProcess {
  readonly pid: number;
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  /** The program itself has ended. Programs that it left behind may still run and hold its output open. */
  readonly exited: Promise<ProcessExit>;
  /** Ends the program and everything that it started. Resolves when the program is gone. */
  stop(): Promise<void>;
}

/** How long a program may take to tidy up before it is ended by force. */
const tidyUpMs = 1_000;

const running = new Set<number>();
process.on("exit", () => endTreesNow([...running]));

/** Starts a program with its arguments as they are: no shell ever reads them. Rejects when it cannot start. */
export async function startProcess(
  command: string,
  args: readonly string[],
  { cwd, env, secret, job }: StartOptions = {},
): Promise<OwnedProcess> {
  const launch = launchOf(command, args, env);
  const child = spawn(launch.command, launch.args, {
    cwd,
    env: env as NodeJS.ProcessEnv | undefined,
    stdio: secret === undefined ? "pipe" : ["pipe", "pipe", "pipe", "pipe"],
    windowsHide: true,
    windowsVerbatimArguments: launch.isVerbatim,
    // A process group of its own, so that all of it can be ended at once.
    detached: process.platform !== "win32",
  });
  // At once, before it can start anybody.
  if (child.pid !== undefined) job?.add(child.pid);
  const exited = new Promise<ProcessExit>((resolve) => {
    child.once("exit", (exitCode, signal) => resolve({ exitCode, signal }));
  });
  await hasStarted(child, command, cwd);
  const pid = child.pid!;
  running.add(pid);
  let isTreeGone = false;
  void exited.then(() => {
    running.delete(pid);
    isTreeGone = !hasTree(pid);
  });
  // A program that does not read its input to the end is no fault of ours; its exit code tells how it went.
  child.stdin.on("error", () => {});
  (child.stdio[3] as Writable | undefined)?.on("error", () => {}).end(secret);

  let stopping: Promise<void> | undefined;
  return {
    pid,
    stdin: child.stdin,
    stdout: child.stdout,
    stderr: child.stderr,
    exited,
    // The id of a tree that is gone may belong to somebody else by now.
    stop: () => (isTreeGone ? exited.then(() => {}) : (stopping ??= endTree(pid, exited, tidyUpMs))),
  };
}

export function hasStarted(child: ChildProcess, command: string, cwd: string | undefined): Promise<void> {
  return new Promise((resolve, reject) => {
    child.once("spawn", resolve);
    child.once("error", (cause: NodeJS.ErrnoException) => {
      // The system reports a missing working folder as if the program were missing.
      const isFolderMissing = cause.code === "ENOENT" && cwd !== undefined && !existsSync(cwd);
      const code = isFolderMissing ? "ENOTDIR" : cause.code;
      const message = isFolderMissing ? `工作目录不存在：${cwd}` : `无法启动程序“${command}”（${code}）`;
      reject(Object.assign(new Error(message, { cause }), { code }));
    });
  });
}
