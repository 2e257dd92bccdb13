import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { cp, mkdir, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { errorCode } from "./error-code";
import { renamePatiently } from "./rename";
import { setAside } from "./set-aside";

/**
 * Moves a finished file or folder to where it belongs; at no moment half of it is there. What has lain there without
 * belonging to anything keeps its bytes under another name. False when there is nothing to move.
 */
export async function putInPlace(source: string, target: string): Promise<boolean> {
  if (!existsSync(source)) return false;
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  if (existsSync(target)) setAside(target);
  try {
    renamePatiently(source, target);
  } catch (error) {
    if (errorCode(error) !== "EXDEV") throw error;
    const next = `${target}.${randomUUID()}.next`;
    try {
      await cp(source, next, { recursive: true });
      renamePatiently(next, target);
    } catch (cause) {
      await rm(next, { recursive: true, force: true }).catch(() => {});
      throw cause;
    }
    await rm(source, { recursive: true, force: true });
  }
  return true;
}
