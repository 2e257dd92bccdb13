import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import { NOT_A_FILE } from "./reach";

/** Says which content a file has: pages and agents name it to each other. */
export async function revisionOf(path: string): Promise<string> {
  // A pipe would be waited for without an end.
  if (!(await stat(path)).isFile()) throw new Error(NOT_A_FILE);
  const hash = createHash("sha256");
  await pipeline(createReadStream(path, { highWaterMark: 1024 * 1024 }), hash);
  return `sha256:${hash.digest("hex")}`;
}
