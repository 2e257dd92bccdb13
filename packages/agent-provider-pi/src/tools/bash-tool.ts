import type { BashOperations } from "@earendil-works/pi-coding-agent";
import type { Shell } from "@riziro/agent-core/shell";
import type { PiLibrary } from "../library/load";
import { fromLibrary, type PiTool } from "./definition";

const MOST_KEPT_BYTES = 64 * 1024 * 1024;
const TAIL_BYTES = 64 * 1024;

/** The library writes all that it gets into a file, and a command may never stop talking. Its last words are kept. */
export function limitOutput(pass: (piece: Buffer) => void, mostBytes = MOST_KEPT_BYTES) {
  let passed = 0;
  let held = 0;
  let tail = Buffer.alloc(0);
  return {
    take(this: void, piece: Buffer): void {
      if (passed < mostBytes) {
        passed += piece.length;
        return pass(piece);
      }
      held += piece.length;
      tail = Buffer.concat([tail, piece]).subarray(-TAIL_BYTES);
    },
    end(this: void): void {
      if (held > tail.length) pass(Buffer.from(`\n[${held - tail.length} bytes of output were dropped here]\n`));
      if (held > 0) pass(tail);
    },
  };
}

/** The library collects and shortens the output; the command itself runs in our shell, with our variables. */
export function createBashTool({ pi, cwd, shell }: { pi: PiLibrary; cwd: string; shell: Shell }): PiTool {
  const operations: BashOperations = {
    async exec(command, folder, { onData, signal, timeout }) {
      const timeoutMs = timeout === undefined ? undefined : timeout * 1000;
      const output = limitOutput(onData);
      const end = await shell.runCommand(command, {
        cwd: folder,
        signal,
        timeoutMs,
        onStdout: output.take,
        onStderr: output.take,
      });
      output.end();
      // The library knows these two by their words.
      if (end.aborted) throw new Error("aborted");
      if (end.timedOut) throw new Error(`timeout:${timeout}`);
      return { exitCode: end.exitCode };
    },
  };
  const tool = fromLibrary(pi.createBashToolDefinition(cwd, { operations, exposeSessionEnvironment: false }));
  return {
    ...tool,
    // The details would hold the output a second time.
    execute: async (...call) => ({ ...(await tool.execute(...call)), details: undefined }),
  };
}
