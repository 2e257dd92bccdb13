/**
 * Lets this process end by SIGKILL just before one of its changes to the disk, or in the middle of one. Between two
 * such calls nothing changes that another process could see, so these are all the moments there are, and a number
 * names each of them: a seed repeats a death exactly, which no clock does.
 */
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { DatabaseSync, StatementSync } from "node:sqlite";

export interface Death {
  /** How many changes are still made. */
  afterCalls: number;
  /** How much of its data the fatal call still writes, from 0 to 1, if it writes any. */
  part: number;
}

type Call = (...args: unknown[]) => unknown;

const changing = ["openSync", "mkdirSync", "renameSync", "linkSync", "copyFileSync", "rmSync", "ftruncateSync"];
const writing = ["writeFileSync", "appendFileSync"];
const changingLater = ["open", "mkdir", "rename", "rm"];

let ordered: Death | undefined;

/** The next change counts as the first. Without a death the process lives on. */
export function orderDeath(death: Death | undefined): void {
  ordered = death && { ...death };
}

export function watchDiskChanges(): void {
  for (const name of changing) replace(fs, name, (call, args) => (count(), call(...args)));
  for (const name of changingLater) replace(fs.promises, name, (call, args) => (count(), call(...args)));
  for (const name of writing) {
    replace(fs, name, (call, [file, data, ...options]) => {
      count((part) => call(file, beginningOf(data as string | Uint8Array, part), ...options));
      return call(file, data, ...options);
    });
  }
  replace(fs.promises, "writeFile", (call, [file, data, ...options]) => {
    const isStream = typeof data === "object" && data !== null && Symbol.asyncIterator in data;
    return call(file, isStream ? counted(data as AsyncIterable<unknown>) : (count(), data), ...options);
  });
  syncBuiltinESMExports();
  // A database writes on its own; it can be interrupted between two of its statements.
  interrupt(DatabaseSync.prototype, "exec");
  interrupt(StatementSync.prototype, "run");
}

function interrupt<Name extends string>(prototype: Record<Name, unknown>, name: Name): void {
  const call = prototype[name] as Call;
  prototype[name] = function (this: unknown, ...args: unknown[]) {
    count();
    return call.apply(this, args);
  };
}

function replace(module: object, name: string, replacement: (call: Call, args: unknown[]) => unknown): void {
  const functions = module as Record<string, Call>;
  const call = functions[name]!.bind(module);
  functions[name] = (...args) => replacement(call, args);
}

function count(writePart?: (part: number) => void): void {
  if (!ordered || ordered.afterCalls-- > 0) return;
  writePart?.(ordered.part);
  process.kill(process.pid, "SIGKILL");
}

async function* counted(pieces: AsyncIterable<unknown>): AsyncGenerator<unknown> {
  for await (const piece of pieces) {
    count();
    yield piece;
  }
}

function beginningOf(data: string | Uint8Array, part: number): Uint8Array {
  const bytes = Buffer.from(data as string);
  return bytes.subarray(0, Math.floor(bytes.length * part));
}
