/**
 * The process that reads one document: `<memory limit in bytes> <time limit in ms>`, and a `Reading` on its standard
 * input. It prints an `Outcome`.
 */
import { readFile } from "node:fs/promises";
import { json } from "node:stream/consumers";
import { Worker } from "node:worker_threads";
import { messageOf } from "@riziro/shared";
import type { Outcome, Reading } from "./document-reader";
import { extractTextFromFile } from "./extract-text";
import { auditDeck } from "./office";

const [maxBytes, maxMs] = process.argv.slice(2);

// A parser that runs wild never comes back to its own thread, and the host that would end it may have been killed.
const guard = `const { maxBytes, maxMs } = process.getBuiltinModule("node:worker_threads").workerData;
setInterval(() => {
  if (process.memoryUsage.rss() > maxBytes || process.uptime() * 1000 > maxMs) process.kill(process.pid, "SIGKILL");
}, 50);`;
new Worker(guard, { eval: true, workerData: { maxBytes: Number(maxBytes), maxMs: Number(maxMs) } }).unref();

// Standard output is for the outcome alone.
console.log = console.info = console.error;

async function read({ path, audit, preview }: Reading): Promise<string> {
  if (preview) return JSON.stringify(await (await import("./preview")).previewOf(path, preview.title));
  return audit ? JSON.stringify(await auditDeck(path, await readFile(path), audit.plan)) : extractTextFromFile(path);
}

const outcome: Outcome = await read((await json(process.stdin)) as Reading).then(
  (text) => ({ text }),
  (error: unknown) => ({ refusal: messageOf(error) }),
);
process.stdout.write(JSON.stringify(outcome));
