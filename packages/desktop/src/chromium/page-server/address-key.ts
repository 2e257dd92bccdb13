import { randomBytes } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

/** The key that keeps page addresses, and with them the storage of plugin pages, the same at every start. */
export async function readAddressKey(folder: string): Promise<string> {
  const path = join(folder, "page-addresses.key");
  const kept = await readFile(path, "utf8").catch(() => "");
  if (/^[0-9a-f]{64}$/.test(kept)) return kept;
  const key = randomBytes(32).toString("hex");
  await mkdir(folder, { recursive: true });
  // On a full disk pages still open, only under addresses of their own.
  await writeFile(path, key, { mode: 0o600 }).catch((error: unknown) => console.error("[页面服务]", error));
  return key;
}
