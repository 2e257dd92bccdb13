/** A small extension of ours in the browser. Through it the host uses what only extensions may ask a browser for. */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { applicationIcon } from "../../icon";
import type { DevToolsPipe } from "./devtools-pipe";

export interface OwnExtension {
  /** Evaluates an expression in the extension's worker, and resolves with the value that it resolves with. */
  ask(expression: string): Promise<unknown>;
}

const manifest = {
  manifest_version: 3,
  name: "Riziro",
  version: "1",
  icons: { 128: "icon.png" },
  permissions: ["idle", "power"],
  background: { service_worker: "worker.js" },
};

/** Pages are ours; the worker is where the extension runs. */
export const targetFilter = [{ type: "page" }, { type: "service_worker" }, { exclude: true }];

export async function loadOwnExtension(pipe: DevToolsPipe, profileDirectory: string): Promise<OwnExtension> {
  const folder = path.join(profileDirectory, "riziro", "companion");
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, "manifest.json"), JSON.stringify(manifest));
  writeFileSync(path.join(folder, "icon.png"), applicationIcon);
  writeFileSync(path.join(folder, "worker.js"), "");

  const worker = Promise.withResolvers<string>();
  const running = Promise.withResolvers<void>();
  const release = pipe.onEvent((event) => {
    if (event.name === "Target.targetCreated" && event.payload.targetInfo.type === "service_worker")
      worker.resolve(event.payload.targetInfo.targetId);
    if (event.name === "Inspector.workerScriptLoaded") running.resolve();
  });
  try {
    await pipe.send("Target.setDiscoverTargets", { discover: true, filter: targetFilter });
    await pipe.send("Extensions.loadUnpacked", { path: folder });
    // The browser lets a worker sleep when nobody is attached to it.
    const attached = await pipe.send("Target.attachToTarget", { targetId: await worker.promise, flatten: true });
    const session = pipe.session(attached.sessionId);
    session.tell("Runtime.runIfWaitingForDebugger");

    async function ask(expression: string): Promise<unknown> {
      const answer = await session.send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true });
      if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description ?? "浏览器拒绝了");
      return answer.result.value as unknown;
    }
    // Before its script has loaded, a worker answers without the abilities of an extension.
    if (!(await ask("Boolean(self.chrome?.windows)"))) await running.promise;
    return { ask };
  } finally {
    release();
  }
}
