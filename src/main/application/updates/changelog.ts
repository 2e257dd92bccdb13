import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import type { ChangelogEntry } from "@riziro/shared/messages";

/** What was new in each version, as the program brings it along; the newest first. */
export async function readBuiltinChangelog(path: string): Promise<ChangelogEntry[]> {
  if (!existsSync(path)) {
    console.warn("[CHANGELOG] 未找到内置 CHANGELOG.json:", path);
    return [];
  }
  try {
    const { releases } = JSON.parse(await readFile(path, "utf8")) as { releases?: unknown };
    return Array.isArray(releases) ? (releases as ChangelogEntry[]) : [];
  } catch (error) {
    console.error("[CHANGELOG] 读取版本更新日志失败:", error);
    return [];
  }
}
