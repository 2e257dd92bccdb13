/**
 * The process that writes, and dies. It does one command after another and confirms each on a pipe of its own:
 * `node writer.js <root> <folder for copies>`.
 */
import { rmSync, writeSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { copyFolder } from "../testing/copy-folder";
import { subjects } from "./subjects";
import { orderDeath, watchDiskChanges, type Death } from "./sudden-death";

export type Command =
  | { kind: "perform"; subject: string; step: unknown; death?: Death }
  /** What the stores of this process show. */
  | { kind: "look" }
  /** What a program that starts now would find. */
  | { kind: "look-anew" };

export type Answer =
  { kind: "done" } | { kind: "refused"; reason: string } | { kind: "seen"; states: Record<string, unknown> };

const CONFIRMATIONS = 3;

const [root = "", copies = ""] = process.argv.slice(2);
const openAll = (folder: string) => new Map(subjects.map((subject) => [subject.name, subject.open(folder)]));
/** Opened by the first command: until then another writer may still live. */
let stores: ReturnType<typeof openAll> | undefined;

let looks = 0;

async function statesOf(opened: ReturnType<typeof openAll>): Promise<Answer> {
  const states: Record<string, unknown> = {};
  for (const [name, subject] of opened) states[name] = await subject.read();
  return { kind: "seen", states };
}

async function answer(command: Command): Promise<Answer> {
  stores ??= openAll(root);
  if (command.kind === "look") return statesOf(stores);
  if (command.kind === "look-anew") {
    // In a copy, because looking also mends: what the dead one left is met by the next one's steps as well.
    const copy = join(copies, `copy-${process.pid}-${looks++}`);
    copyFolder(root, copy, { preserveTimestamps: true });
    // Windows does not let a database go that is open.
    return statesOf(openAll(copy)).finally(() => process.platform === "win32" || rmSync(copy, { recursive: true }));
  }
  orderDeath(command.death);
  try {
    await stores.get(command.subject)!.perform(command.step);
    return { kind: "done" };
  } catch (error) {
    return { kind: "refused", reason: explain(error) };
  } finally {
    orderDeath(undefined);
  }
}

function explain(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return error.cause === undefined ? error.message : `${error.message} (${explain(error.cause)})`;
}

watchDiskChanges();
for await (const line of createInterface({ input: process.stdin })) {
  writeSync(CONFIRMATIONS, `${JSON.stringify(await answer(JSON.parse(line) as Command))}\n`);
}
