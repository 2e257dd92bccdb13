import { randomUUID } from "node:crypto";
import { rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type * as z from "zod";
import type { addressesSchema } from "../../src/main/addresses";

/** For `RIZIRO_ADDRESSES`: where this start finds services. It asks none that is not named. */
export function addressesFile(services: z.input<typeof addressesSchema>): string {
  const file = join(tmpdir(), `riziro-addresses-${randomUUID()}.json`);
  writeFileSync(file, JSON.stringify(services));
  process.once("exit", () => rmSync(file, { force: true }));
  return file;
}
