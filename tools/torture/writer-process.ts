/*
 * Runs a writer program in a child process and talks to it one JSON line at a time. Commands go in
 * on standard input, answers come back on a fourth pipe, and errors are collected from standard
 * error. A death shows as an answer of undefined, not as a rejection.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import type { Readable } from "node:stream";
import { buildSync } from "esbuild";
import { hostBundle } from "../build/bundles.mjs";
import { slowness } from "../testing/wine";
import type { Answer, Command } from "./writer-program";

export interface Writer {
  pid: number;
  /** Undefined when the writer died before it confirmed. */
  ask(command: Command): Promise<Answer | undefined>;
  kill(): Promise<void>;
  /** The writer's last words. */
  complaints(): string;
}

/** Whoever takes longer hangs. */
const LONGEST_STEP_MS = 20_000 * slowness;

export function buildWriter(outfile: string): void {
  buildSync({ ...hostBundle({ entry: "tools/torture/writer-program.ts" }), outfile, sourcemap: "inline" });
}

export function startWriter(program: string, root: string, copies: string): Writer {
  const child = spawn(process.execPath, ["--enable-source-maps", program, root, copies], {
    env: { HOME: copies },
    stdio: ["pipe", "ignore", "pipe", "pipe"],
  });
  // Awaited from the start, so kill() also returns for a child that closed long before.
  const ended = once(child, "close");
  // Answers carry no id and are matched to commands by order alone.
  const answers = createInterface({ input: child.stdio[3] as Readable })[Symbol.asyncIterator]();
  let complaints = "";
  // Keeps the last 4000 characters.
  child.stderr!.on("data", (data: Buffer) => (complaints = (complaints + data.toString()).slice(-4000)));
  child.stdin!.on("error", () => {}); // it died, and the missing answer tells
  return {
    pid: child.pid!,
    async ask(command) {
      // Killing the child ends the answer pipe, so the read below finishes with done instead of
      // waiting forever.
      const limit = setTimeout(() => child.kill("SIGKILL"), LONGEST_STEP_MS);
      child.stdin!.write(`${JSON.stringify(command)}\n`);
      const { value, done } = await answers.next();
      clearTimeout(limit);
      return done ? undefined : (JSON.parse(value) as Answer);
    },
    async kill() {
      child.kill("SIGKILL");
      await ended;
    },
    complaints: () => complaints,
  };
}
