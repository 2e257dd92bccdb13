import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { errorCode, renamePatiently } from "../files";
import type { DefaultSkillEntries } from "./sync-state";

export type RenamedSkill = readonly [former: string, current: string];

/** Default Skills that have another folder name now. Whoever meets a former name looks here for the current one. */
export const RENAMED_DEFAULT_SKILLS: readonly RenamedSkill[] = [];

/** Brings the user's copy along with its history and its record. After a break the next start does what is left. */
export async function renameDefaultSkill(
  [former, current]: RenamedSkill,
  places: { directory: string; historyDirectory: string },
  entries: DefaultSkillEntries,
): Promise<void> {
  const [from, to] = [join(places.directory, former), join(places.directory, current)];
  if (await exists(from)) {
    if (await exists(to)) return console.warn(`[配置] 默认 Skill slug 迁移冲突，保留新旧目录: ${former} / ${current}`);
    try {
      renamePatiently(from, to);
      console.info(`[配置] 已迁移默认 Skill: ${former} → ${current}`);
    } catch (error) {
      return console.warn(`[配置] 迁移默认 Skill 失败 (${former} → ${current}):`, error);
    }
  }
  const [history, newHistory] = [join(places.historyDirectory, former), join(places.historyDirectory, current)];
  try {
    if ((await exists(history)) && !(await exists(newHistory))) renamePatiently(history, newHistory);
  } catch (error) {
    console.warn(`[配置] 迁移默认 Skill 历史失败 (${former} → ${current}):`, error);
  }
  const entry = entries.get(former);
  if (!entry || entries.has(current)) return;
  entries.delete(former);
  entries.set(current, entry);
}

/** Links count as what they are, also when they lead nowhere. */
export async function exists(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return true;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return false;
    throw error;
  }
}
