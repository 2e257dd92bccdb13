/**
 * The Core as a program of its own. It says on one line where it is, and writes down beside its data how it can be reached.
 * Its options stand in CORE_OPTIONS, unless it was brought to a host.
 */
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { createCertificate, createKey } from "@riziro/desktop/certificates";
import { claimInstance } from "@riziro/desktop/instance";
import { createSystemServices } from "@riziro/desktop/system";
import { createRootOwnership, layoutOf } from "@riziro/storage/root";
import { GIVE_DATA_ARGUMENT } from "../../src/main/ground";
import { startCore, type CoreOptions } from ".";

/** The desktop brings its work to the disk first, and waits as long itself. */
const LONGEST_GIVING_MS = 60_000;
const isIndependent = process.env.RIZIRO_CORE_PROFILE === "independent";
const options = isIndependent ? ownOptions(process.env.RIZIRO_CONFIG_DIR!) : readOptions();
const descriptorPath = layoutOf(options.root).localCorePath;
await askForData(options.root);
const { secureStorage, system } = createSystemServices({ startCommand: [] });
// What the desktop has stored is guarded by the same keychain.
if (isIndependent) await secureStorage.open();
const key = createKey();
const cert = createCertificate({ commonName: "Riziro Core", days: 365, key, addresses: ["127.0.0.1"] });
const core = await startCore({
  sharedIdentity: { key, cert },
  ...options,
  shadowThreadProgram: join(import.meta.dirname, "../shadow-thread.js"),
  ...(isIndependent && { secureStorage }),
  moveToTrash: system.moveToTrash,
  onEnd: end,
});
const port = Number(new URL(core.url).port);
const descriptor = { version: 1, pid: process.pid, port, token: core.token, coreId: core.coreId };
writeFileSync(descriptorPath, JSON.stringify(descriptor), { mode: 0o600 });
process.stdout.write(`CORE ${core.url}\n`);
process.on("SIGINT", end).on("SIGTERM", end);

/** Without its descriptor it has ended in order: whoever finds that left behind knows that it was killed. */
function end(): void {
  rmSync(descriptorPath, { force: true });
  void core.close().finally(() => process.exit(0));
}

/** A desktop that works with the same data gives it away, unless it is in the middle of something. */
async function askForData(root: string): Promise<void> {
  const instance = await claimInstance({ root, message: { args: [GIVE_DATA_ARGUMENT], cwd: process.cwd() } });
  if (instance.kind === "first") return instance.release();
  const ownership = createRootOwnership(root);
  const until = Date.now() + LONGEST_GIVING_MS;
  for (;;) {
    try {
      ownership.take();
      return ownership.giveUp();
    } catch (error) {
      if (Date.now() > until) throw error;
      await wait(50);
    }
  }
}

function readOptions(): CoreOptions {
  return JSON.parse(process.env.CORE_OPTIONS!) as CoreOptions;
}

/** The Core's id stays the same through all its starts. */
function ownOptions(root: string): CoreOptions {
  mkdirSync(root, { recursive: true });
  const file = join(root, "core-id");
  if (!existsSync(file)) writeFileSync(file, crypto.randomUUID());
  return { root, coreId: readFileSync(file, "utf8"), token: randomBytes(32).toString("base64url") };
}
