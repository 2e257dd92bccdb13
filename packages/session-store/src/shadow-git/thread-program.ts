/** What runs in a repository's thread. Its first report says that the repository is open. */
import { format } from "node:util";
import { parentPort, workerData } from "node:worker_threads";
import { diskReason } from "../files";
import { createGit } from "../git";
import { openShadowRepository } from "./repository";
import type { ThreadOrder, ThreadReport, ThreadSetup } from "./thread";

const report = (what: ThreadReport) => parentPort!.postMessage(what);
// The log is the host's.
console.warn = (...parts) => report({ warning: format(...parts) });

const { gitPath, ...options } = workerData as ThreadSetup;
const repository = await openShadowRepository(createGit(gitPath), options);

parentPort!.on("message", ({ operation, args }: ThreadOrder) => {
  new Promise((resolve) => resolve(Reflect.apply(repository[operation], undefined, args))).then(
    (value) => report({ value }),
    (error: unknown) => report({ error: diskReason(error) }),
  );
});
report({ value: undefined });
