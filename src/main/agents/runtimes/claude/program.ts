import { EventEmitter } from "node:events";
import { basename } from "node:path";
import { PassThrough } from "node:stream";
import type { SpawnedProcess, SpawnOptions } from "@anthropic-ai/claude-agent-sdk/core";
import type { ProcessScope } from "@riziro/agent-core/processes";

const KEPT_ERROR_OUTPUT = 2_000;

/**
 * To find it, the library has a report written about the whole host, which stands still meanwhile. Once is enough, and it
 * need not ask the network for the name of each address that the host is connected with: that can take seconds.
 */
Object.assign(process.report, { excludeNetwork: true });
let knownPath: string | undefined;
export const knownProgram = () => (knownPath ? { pathToClaudeCodeExecutable: knownPath } : {});

/** Starts the library's program for it, within a scope. The library wants its streams at once, before it has started. */
export function createProgram(scope: ProcessScope, pass: string) {
  let exited: Promise<unknown> | undefined;
  let hasExited = false;
  let errorOutput = "";
  let startFailure: unknown;

  function spawn({ command, args, cwd, env }: SpawnOptions): SpawnedProcess {
    const child = Object.assign(new EventEmitter(), {
      stdin: new PassThrough(),
      stdout: new PassThrough(),
      killed: false,
      exitCode: null as number | null,
      signalCode: null as NodeJS.Signals | null,
      kill() {
        if (!hasExited) void scope.end();
        return (child.killed = true);
      },
    });

    async function run(): Promise<void> {
      // Windows passes no fourth stream on to a program that is not Node.js.
      const handover =
        process.platform === "win32"
          ? { env: { ...env, ANTHROPIC_API_KEY: pass } }
          : { env: { ...env, CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR: "3" }, secret: pass };
      const program = await scope.start(command, args, { cwd, ...handover });
      if (basename(command).startsWith("claude")) knownPath = command;
      child.stdin.pipe(program.stdin);
      program.stdout.pipe(child.stdout);
      program.stderr.setEncoding("utf8").on("data", (text: string) => {
        errorOutput = (errorOutput + text).slice(-KEPT_ERROR_OUTPUT);
      });
      const { exitCode, signal } = await program.exited;
      hasExited = true;
      Object.assign(child, { exitCode, signalCode: signal }).emit("exit", exitCode, signal);
    }

    exited = run().catch((error: unknown) => {
      knownPath = undefined;
      startFailure = error;
      if (child.listenerCount("error") > 0) child.emit("error", error);
      child.stdout.end();
    });
    return child;
  }

  return {
    spawn,
    exited: () => exited,
    hasExited: () => hasExited,
    startFailure: () => startFailure,
    lastWords: () => errorOutput.trim(),
  };
}
