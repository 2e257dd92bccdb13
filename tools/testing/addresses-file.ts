import { createHash } from "node:crypto";
import { join } from "node:path";
import { messagingPlatformIds } from "@riziro/shared/bots";
import { atomicWriteFileSync } from "@riziro/storage/files";
import type * as z from "zod";
import type { addressesSchema } from "../../src/main/addresses";
import { projectFolder } from "../setup/project.mjs";

const folder = join(projectFolder, "dist/test-addresses");
const nowhere = "127.0.0.1:9";
const messengers = Object.fromEntries(messagingPlatformIds.map((id) => [id, `http://${nowhere}`]));

/** For `RIZIRO_ADDRESSES`: where this start finds services. It asks none that is not named, not even the usual ones. */
export function addressesFile(services: z.input<typeof addressesSchema> = {}): string {
  const all = { speech: `ws://${nowhere}`, ...services, messengers: { ...messengers, ...services.messengers } };
  const text = JSON.stringify(all);
  const file = join(folder, `${createHash("sha256").update(text).digest("hex").slice(0, 16)}.json`);
  atomicWriteFileSync(file, text);
  return file;
}
