import { isUtf8 } from "node:buffer";
import type { Readable } from "node:stream";
import { timerMs } from "@riziro/shared";
import { decodeCommandOutput } from "./output-text";
import { startProcess, type OwnedProcess, type ProcessExit, type ProcessPlace } from "./start-process";

interface RunOptions extends ProcessPlace {
  /** Everything that the program reads from its standard input. */
  input?: string | Uint8Array;
  timeoutMs?: number;
  /** Limit for standard output and standard error together; 64 MB when absent. */
  maxOutputBytes?: number;
  signal?: AbortSignal;
}

/** Why we ended a program before it was done. */
type Interruption = "timeout" | "abort" | "output-limit";

export interface ProcessResult extends ProcessExit {
  stdout: string;
  stderr: string;
  stdoutBytes: Uint8Array;
  /** Set when the program did not end by itself. What it wrote until then is there. */
  interruption?: Interruption;
}

const defaultMaxOutputBytes = 64 * 1024 * 1024;
const quietMs = 50;

/**
 * Runs a program to its end and gives back what it wrote. An exit code other than 0 is a result, no error; the call
 * rejects only when the program cannot start. A time-out, an abort or too much output ends the whole process tree.
 */
export async function runProcess(
  command: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<ProcessResult> {
  const { input, timeoutMs, maxOutputBytes = defaultMaxOutputBytes, signal } = options;
  const program = await startProcess(command, args, options);

  let interruption: Interruption | undefined;
  function interrupt(reason: Interruption): void {
    interruption ??= reason;
    void program.stop();
  }

  const output = collectOutput(program, maxOutputBytes, () => interrupt("output-limit"));
  const timer = timeoutMs === undefined ? undefined : setTimeout(interrupt, timerMs(timeoutMs), "timeout");
  const onAbort = () => interrupt("abort");
  signal?.addEventListener("abort", onAbort);
  if (signal?.aborted) onAbort();
  program.stdin.end(input);

  try {
    const exit = await program.exited;
    if (interruption) await program.stop();
    const { stdout, stderr } = await output.rest();
    return {
      ...exit,
      // Decoded only for those who ask: megabytes that are no text would hold up the host.
      get stdout() {
        return decodeOutput(stdout);
      },
      stderr: decodeOutput(stderr),
      stdoutBytes: stdout,
      ...(interruption && { interruption }),
    };
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", onAbort);
  }
}

/** Lists with zeros between their entries are UTF-8 too, however wide they look. */
const decodeOutput = (bytes: Buffer) =>
  process.platform !== "win32" || isUtf8(bytes) ? bytes.toString("utf8") : decodeCommandOutput(bytes);

function collectOutput(program: OwnedProcess, maxBytes: number, onTooMuch: () => void) {
  const chunks = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
  let bytes = 0;
  let reads = 0;

  function collect(name: keyof typeof chunks): Promise<void> {
    const stream: Readable = program[name];
    stream.on("data", (chunk: Buffer) => {
      reads++;
      const fitting = chunk.subarray(0, Math.max(0, maxBytes - bytes));
      if (fitting.length > 0) chunks[name].push(fitting);
      bytes += chunk.length;
      if (bytes > maxBytes) onTooMuch();
    });
    return new Promise((resolve) => stream.once("close", resolve));
  }
  const closed = Promise.all([collect("stdout"), collect("stderr")]);

  /**
   * A program that stays behind (a clipboard owner, a server) may hold the output open for ever. So once the program
   * itself is gone, its output is complete when the streams close or when nothing more arrives.
   */
  async function untilQuiet(): Promise<void> {
    for (let before = -1; before !== reads;) {
      before = reads;
      await new Promise((resolve) => setTimeout(resolve, quietMs));
      // One turn of the event loop more, so that output which waited meanwhile has been read.
      await new Promise((resolve) => setImmediate(resolve));
    }
  }

  return {
    async rest() {
      await Promise.race([closed, untilQuiet()]);
      program.stdout.destroy();
      program.stderr.destroy();
      return { stdout: Buffer.concat(chunks.stdout), stderr: Buffer.concat(chunks.stderr) };
    },
  };
}
