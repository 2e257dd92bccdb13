import { readFile, stat } from "node:fs/promises";

/** No list that anybody keeps is larger, and a package could hold one that fills the memory. */
const LARGEST_DOCUMENT = 256 * 1024 * 1024;

export async function readJson(path: string): Promise<unknown> {
  try {
    if ((await stat(path)).size > LARGEST_DOCUMENT) return undefined;
    return JSON.parse(await readFile(path, "utf8"));
  } catch {
    return undefined;
  }
}
