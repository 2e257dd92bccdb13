/**
 * Companies sign what stands in their own network, and have the system trust them. Node.js comes with a list of its own,
 * and looks at the system's only when it is told to at the start; who starts us may be of an earlier version.
 */
import { Worker } from "node:worker_threads";
import { messageOf } from "@riziro/shared";

/** Some systems take seconds to list their certificates. */
const LIMIT_MS = 10_000;
const READER = `require("node:worker_threads").parentPort.postMessage(require("node:tls").getCACertificates("system"))`;

let known: Promise<void> | undefined;

/** From then on every connection of this process trusts whom the system trusts. Never rejects. */
export const trustAsSystemDoes = (): Promise<void> => (known ??= addSystemCertificates().catch(tellFailure));

async function addSystemCertificates(): Promise<void> {
  const ofSystem = await readInThread();
  const tls = process.getBuiltinModule("node:tls");
  const trusted = new Set(tls.getCACertificates("default"));
  const all = new Set([...trusted, ...ofSystem]);
  if (all.size > trusted.size) tls.setDefaultCACertificates([...all]);
}

function readInThread(): Promise<string[]> {
  const worker = new Worker(READER, { eval: true, execArgv: [] });
  return new Promise<string[]>((resolve, reject) => {
    const patience = setTimeout(() => reject(new Error("the system does not answer")), LIMIT_MS);
    worker.once("message", resolve);
    worker.once("error", reject);
    worker.once("exit", () => (clearTimeout(patience), reject(new Error("no certificates"))));
  }).finally(() => void worker.terminate());
}

const tellFailure = (error: unknown) => console.warn(`[网络] 没有读到系统信任的证书: ${messageOf(error)}`);
