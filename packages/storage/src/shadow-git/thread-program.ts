/** What runs in a repository's thread. */
import { format } from "node:util";
import { parentPort, workerData } from "node:worker_threads";
import { diskReason } from "../files";
import { createGit } from "../git";
import { openShadowRepository } from "./repository";
import { lookAhead, type ScoutOrder } from "./scout";
import type { ThreadOrder, ThreadReport, ThreadSetup } from "./thread";

const report = (what: ThreadReport) => parentPort!.postMessage(what);
// The log is the host's.
console.warn = (...parts) => report({ warning: format(...parts) });

async function serve({ gitPath, ...options }: ThreadSetup): Promise<void> {
  // The repository gets this same program, which also serves as the scout's when started with a
  // ScoutOrder.
  const program = import.meta.filename;
  const repository = await openShadowRepository(gitPath ? createGit(gitPath) : undefined, { ...options, program });
  parentPort!.on("message", ({ id, operation, args }: ThreadOrder) => {
    // Inside the promise, an operation that throws at once is reported like one that rejects, and
    // its caller gets an answer.
    new Promise((resolve) => resolve(Reflect.apply(repository[operation], undefined, args))).then(
      (value) => report({ id, value }),
      (error: unknown) => report({ id, error: diskReason(error) }),
    );
  });
  // Settles the answerTo(0) that startShadowThread awaits. If opening fails, the worker's error
  // event rejects it instead.
  report({ id: 0, value: undefined });
}

const setup = workerData as ThreadSetup | ScoutOrder;
if ("paths" in setup) lookAhead(setup);
else await serve(setup);
