import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ensureFolder } from "@riziro/storage/files";
import type { ConfigLayout } from "@riziro/storage/root";

const LONGEST_LEAP_MS = 7 * 86_400_000;

/**
 * An empty battery sets the clock to another year until the network mends it, and then everything would be old. After a
 * leap, or a holiday, nothing counts as old before the clock has told nearly the same twice.
 */
export function clockIsSteady({ applicationDir }: Pick<ConfigLayout, "applicationDir">): boolean {
  const path = join(applicationDir, "last-tidied");
  const now = Date.now();
  let last: number | undefined;
  try {
    last = Number(readFileSync(path, "utf8"));
  } catch {
    // the first time
  }
  try {
    ensureFolder(applicationDir);
    writeFileSync(path, String(now));
  } catch (error) {
    console.warn("[自动归档] 无法记下时间:", error);
  }
  return last === undefined || (now >= last && now - last < LONGEST_LEAP_MS);
}
