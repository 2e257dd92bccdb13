import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname } from "node:path";
import { errorCode } from "./error-code";
import { isWithin } from "./real-path";

/**
 * Whether somebody has removed a file or folder. What cannot be found may as well lie on a disk that is not plugged in, or
 * in a network that is not reached. That is certain only at home, where its folder still holds something else.
 */
export async function wasRemoved(path: string): Promise<boolean> {
  const reason = await stat(path).then(() => undefined, errorCode);
  if (reason === "ENOTDIR") return true;
  if (reason !== "ENOENT" || !isWithin(homedir(), path)) return false;
  return readdir(dirname(path)).then(
    (names) => names.length > 0,
    () => false,
  );
}
