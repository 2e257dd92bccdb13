import { closeSync, constants, fstatSync, openSync, readFileSync, type Stats } from "node:fs";
import { errorCode, onDisk } from "../files";
import { isAbsence, skipReasonOf, type ShadowWalkLimits } from "./walk";

/** Content and identity come from one open file, which is neither a link nor a pipe. Undefined when it is gone. */
export function readContent(path: string, found: Stats, limits: ShadowWalkLimits) {
  const skipped = skipReasonOf(found, limits);
  if (skipped) return { stats: found, skipped };
  let file: number | undefined;
  try {
    file = openSync(onDisk(path), constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    const readAt = Date.now();
    const stats = fstatSync(file);
    const skipped = skipReasonOf(stats, limits);
    if (skipped) return { stats, skipped };
    const bytes = readFileSync(file);
    // Written anew while it was read: what we have is neither the old content nor the new.
    return bytes.length < stats.size ? { stats, skipped: "unreadable: EAGAIN" } : { stats, readAt, bytes };
  } catch (error) {
    return isAbsence(error) ? undefined : { stats: found, skipped: `unreadable: ${errorCode(error)}` };
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
