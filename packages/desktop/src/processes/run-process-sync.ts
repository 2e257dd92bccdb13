import { spawnSync } from "node:child_process";
import type { ProcessResult, RunOptions } from "./run-process";
import { resolveProgram } from "./start-process";

/**
 * Blocks the host until a small program has ended; only for callers that cannot wait. A time-out ends the program
 * itself, not what it started.
 */
export function runProcessSync(
  command: string,
  args: readonly string[],
  { cwd, env, input, timeoutMs }: Pick<RunOptions, "cwd" | "env" | "input"> & { timeoutMs: number },
): ProcessResult {
  const result = spawnSync(resolveProgram(command, env), args, {
    cwd,
    env: env as NodeJS.ProcessEnv | undefined,
    input: input ?? "",
    timeout: timeoutMs,
    killSignal: "SIGKILL",
    windowsHide: true,
  });
  const isTimeUp = (result.error as NodeJS.ErrnoException | undefined)?.code === "ETIMEDOUT";
  if (result.error && !isTimeUp) throw result.error;
  return {
    exitCode: result.status,
    signal: result.signal,
    stdout: result.stdout.toString("utf8"),
    stderr: result.stderr.toString("utf8"),
    stdoutBytes: result.stdout,
    ...(isTimeUp && { interruption: "timeout" }),
  };
}
