import { spawn } from "node:child_process";
import { launchOf } from "./launch";
import { hasStarted, type ProcessPlace } from "./start-process";

interface DetachedOptions extends ProcessPlace {
  /** Watches the program for this long, to learn of one that fails at once. */
  watchMs?: number;
}

/**
 * Starts a program that outlives us. Resolves with its exit code when it ended while being watched, with undefined
 * when it runs on; rejects when it cannot start.
 */
export async function startDetached(
  command: string,
  args: readonly string[],
  { cwd, env, watchMs = 0 }: DetachedOptions = {},
): Promise<number | undefined> {
  const launch = launchOf(command, args, env);
  const child = spawn(launch.command, launch.args, {
    cwd,
    env: env as NodeJS.ProcessEnv | undefined,
    stdio: "ignore",
    detached: true,
    windowsVerbatimArguments: launch.isVerbatim,
  });
  const exitCode = new Promise<number | undefined>((resolve) => child.once("exit", (code) => resolve(code ?? -1)));
  await hasStarted(child, command, cwd);
  child.unref();
  if (watchMs === 0) return undefined;

  let timer: NodeJS.Timeout;
  const runsOn = new Promise<undefined>((resolve) => (timer = setTimeout(resolve, watchMs, undefined)));
  return Promise.race([exitCode, runsOn]).finally(() => clearTimeout(timer));
}
