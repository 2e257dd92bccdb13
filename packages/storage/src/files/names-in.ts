import { readdir } from "node:fs/promises";
import { errorCode } from "./error-code";

/** A folder that is not there holds nothing; one that cannot be read is a failure. */
export async function namesIn(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return [];
    throw error;
  }
}
