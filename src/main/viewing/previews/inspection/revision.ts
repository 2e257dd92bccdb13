import { stat } from "node:fs/promises";
import { hashFile } from "@riziro/storage/files";
import { NOT_A_FILE } from "./reach";

/** Says which content a file has: pages and agents name it to each other. */
export async function revisionOf(path: string): Promise<string> {
  // A pipe would be waited for without an end.
  if (!(await stat(path)).isFile()) throw new Error(NOT_A_FILE);
  return `sha256:${await hashFile(path)}`;
}
