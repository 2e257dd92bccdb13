import { mkdir } from "node:fs/promises";
import { constants } from "node:os";
import path from "node:path";
import type { Readable } from "node:stream";
import { createOutputTranslator, type OwnedProcess } from "@riziro/desktop/processes";
import { timerMs } from "@riziro/shared";
import type { CommandWatch, ExecutionEnv, StartedCommand } from "../contract";
import type { ProcessScope } from "../processes";
import { launchOf, withoutSecret, type Launch } from "./launch";

interface RunOptions {
  cwd: string;
  signal?: AbortSignal | undefined;
  timeoutMs?: number | undefined;
  /** Output is passed on as it comes, and nothing of it is kept here. */
  onStdout(piece: Buffer): void;
  onStderr(piece: Buffer): void;
  watch?(started: Omit<StartedCommand, "command">): CommandWatch | undefined;
}

interface ShellRunResult {
  /** As a shell would say it: 128 and its number for a signal. Null when it was never started. */
  exitCode: number | null;
  timedOut: boolean;
  aborted: boolean;
}

/** Runs things for one query. What they leave in the background goes on until their scope ends. */
export interface Shell {
  /** Rejects, in words for the agent, only when the shell cannot be started. */
  runCommand(command: string, options: RunOptions): Promise<ShellRunResult>;
  runProgram(program: string, args: string[], options: RunOptions): Promise<ShellRunResult>;
}

interface ShellPorts {
  scope: ProcessScope;
  executionEnv: ExecutionEnv;
  /** The channel's key, which no command gets. */
  secret: string;
}

/** After the shell has gone, what it started may hold its output open. This long a silence ends the wait, or this. */
const IDLE_MS = 100;
const LONGEST_AFTER_EXIT_MS = 2_000;

export function createShell({ scope, executionEnv, secret }: ShellPorts): Shell {
  async function run({ program, args, env, input }: Launch, options: RunOptions): Promise<ShellRunResult> {
    const { cwd, signal, timeoutMs } = options;
    const end = { timedOut: false, aborted: false };
    if (signal?.aborted) return { ...end, aborted: true, exitCode: null };
    const own = scope.openScope();
    const child = await own.start(program, args, { cwd, env: withoutSecret(env, secret) });
    child.stdin.end(input);
    const watch = options.watch?.({ pid: child.pid, scope: own });
    for (const name of ["stdout", "stderr"] as const) {
      if (watch) hear(child[name], (piece) => watch.onOutput(piece, name));
    }

    let ending: Promise<void> | undefined;
    const endAs = (reason: keyof typeof end) => () => {
      if (!ending) end[reason] = true;
      ending ??= own.end();
    };
    const onAbort = endAs("aborted");
    const timer = timeoutMs && timeoutMs > 0 ? setTimeout(endAs("timedOut"), timerMs(timeoutMs)) : undefined;
    signal?.addEventListener("abort", onAbort);
    if (signal?.aborted) onAbort();

    const output = followOutput(child, options);
    const exit = await child.exited;
    clearTimeout(timer);
    await output;
    signal?.removeEventListener("abort", onAbort);
    await ending;
    const exitCode = exit.exitCode ?? 128 + (exit.signal ? constants.signals[exit.signal] : 0);
    watch?.onExit(exitCode);
    return { ...end, exitCode };
  }

  return {
    runProgram: (program, args, options) =>
      run({ ...launchOf("", options.cwd, executionEnv, process.env), program, args }, options),

    async runCommand(command, options) {
      const launch = launchOf(command, options.cwd, executionEnv, process.env);
      // An earlier command may have removed it.
      await mkdir(options.cwd, { recursive: true }).catch((cause: unknown) => {
        throw new Error(`Bash 启动失败：working_directory_error（工作目录不可用: ${options.cwd}）`, { cause });
      });
      try {
        return await run(launch, options);
      } catch (cause) {
        if ((cause as NodeJS.ErrnoException).code !== "ENOENT") throw cause;
        const isPath = path.basename(launch.program) !== launch.program;
        const reason = isPath ? `shell 不存在 (${launch.program})` : "shell_not_found（未找到可用的 Bash）";
        throw new Error(`Bash 启动失败：${reason}`, { cause });
      }
    },
  };
}

/** Programs of Windows write its code page, and everywhere a list that came from there may be printed as it is. */
function hear(stream: Readable, listener: (piece: Buffer) => void): void {
  const { take, end } = createOutputTranslator(listener);
  stream.on("data", take).once("end", end);
}

/** Resolves when the program has exited and has said all that it has to say. */
function followOutput({ stdout, stderr, exited }: OwnedProcess, options: RunOptions): Promise<void> {
  return new Promise((resolve) => {
    let open = 2;
    let isDone = false;
    let idle: NodeJS.Timeout | undefined;
    let longest: NodeJS.Timeout | undefined;
    let heard = 0;

    function finish(): void {
      isDone = true;
      clearTimeout(idle);
      clearTimeout(longest);
      resolve();
    }

    /** On a busy host a timer comes before output that has long been waiting; that gets its turn first. */
    function finishIfSilent(): void {
      const before = heard;
      setImmediate(() => heard === before && finish());
    }

    // The pipes are read on after the end: a server in the background would die of a closed one.
    const passTo = (listener: (piece: Buffer) => void) => (piece: Buffer) => {
      if (isDone) return;
      heard++;
      idle?.refresh();
      listener(piece);
    };
    const onClose = () => --open === 0 && finish();
    hear(stdout.once("close", onClose), passTo(options.onStdout));
    hear(stderr.once("close", onClose), passTo(options.onStderr));
    void exited.then(() => {
      if (isDone) return;
      idle = setTimeout(finishIfSilent, IDLE_MS);
      longest = setTimeout(finish, LONGEST_AFTER_EXIT_MS);
    });
  });
}
