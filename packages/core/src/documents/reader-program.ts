/** The process that reads one document: `<path> <memory limit in bytes> <time limit in ms>`. It prints an `Outcome`. */
import { Worker } from "node:worker_threads";
import type { Outcome } from "./document-reader";
import { extractTextFromFile } from "./extract-text";

const [path = "", maxBytes, maxMs] = process.argv.slice(2);

// A parser that runs wild never comes back to its own thread, and the host that would end it may have been killed.
const guard = `const { maxBytes, maxMs } = process.getBuiltinModule("node:worker_threads").workerData;
setInterval(() => {
  if (process.memoryUsage.rss() > maxBytes || process.uptime() * 1000 > maxMs) process.kill(process.pid, "SIGKILL");
}, 50);`;
new Worker(guard, { eval: true, workerData: { maxBytes: Number(maxBytes), maxMs: Number(maxMs) } }).unref();

// Standard output is for the outcome alone.
console.log = console.info = console.error;

const outcome: Outcome = await extractTextFromFile(path).then(
  (text) => ({ text }),
  (error: unknown) => ({ refusal: error instanceof Error ? error.message : String(error) }),
);
process.stdout.write(JSON.stringify(outcome));
