import { randomUUID } from "node:crypto";
import { rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type * as z from "zod";
import type { addressesSchema } from "../../src/main/addresses";

const nowhere = "127.0.0.1:9";
const messengers = { dingtalk: `http://${nowhere}`, feishu: `http://${nowhere}`, wechat: `http://${nowhere}` };

/** For `RIZIRO_ADDRESSES`: where this start finds services. It asks none that is not named, not even the usual ones. */
export function addressesFile(services: z.input<typeof addressesSchema> = {}): string {
  const file = join(tmpdir(), `riziro-addresses-${randomUUID()}.json`);
  const all = { speech: `ws://${nowhere}`, ...services, messengers: { ...messengers, ...services.messengers } };
  writeFileSync(file, JSON.stringify(all));
  process.once("exit", () => rmSync(file, { force: true }));
  return file;
}
