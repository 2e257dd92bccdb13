/**
 * The Core as a program of its own. It says on one line where it is, and writes down beside its data how it can be reached.
 * Its options stand in CORE_OPTIONS, unless it was brought to a host.
 */
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createCertificate, createKey } from "@riziro/desktop/certificates";
import { startCore, type CoreOptions } from ".";

const isIndependent = process.env.RIZIRO_CORE_PROFILE === "independent";
const options = isIndependent ? ownOptions(process.env.RIZIRO_CONFIG_DIR!) : readOptions();
const key = createKey();
const cert = createCertificate({ commonName: "Riziro Core", days: 365, key, addresses: ["127.0.0.1"] });
const core = await startCore({
  sharedIdentity: { key, cert },
  ...options,
  shadowThreadProgram: join(import.meta.dirname, "../shadow-thread.js"),
});
const port = Number(new URL(core.url).port);
const descriptor = { version: 1, pid: process.pid, port, token: core.token, coreId: core.coreId };
writeFileSync(join(options.root, "core-connection.json"), JSON.stringify(descriptor), { mode: 0o600 });
process.stdout.write(`CORE ${core.url}\n`);
for (const signal of ["SIGINT", "SIGTERM"] as const) {
  process.on(signal, () => void core.close().finally(() => process.exit(0)));
}

function readOptions(): CoreOptions {
  return JSON.parse(process.env.CORE_OPTIONS!) as CoreOptions;
}

/** Its name stays the same through all its starts. */
function ownOptions(root: string): CoreOptions {
  mkdirSync(root, { recursive: true });
  const file = join(root, "core-id");
  if (!existsSync(file)) writeFileSync(file, crypto.randomUUID());
  return { root, coreId: readFileSync(file, "utf8"), token: randomBytes(32).toString("base64url") };
}
