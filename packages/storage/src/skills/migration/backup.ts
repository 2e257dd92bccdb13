/** Before the migration touches a workspace's Skills they are copied, and what it retires is kept. */
import { existsSync } from "node:fs";
import { cp, mkdir, rm } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { atomicWriteFile, flushAll, renamePatiently } from "../../files";
import { fingerprintSkillContent } from "../content-hash";
import { readSourceMark } from "../source-mark";
import type { WorkspaceSkillPlaces, WorkspaceSkills } from "../workspace-skills";

const BACKUP = ".migration-backup";

/**
 * The parent of the active folder, so what is kept lies beside the Skills and not among them.
 */
const storageOf = ({ active }: WorkspaceSkillPlaces) => dirname(active);

/**
 * The record is written last, so once it exists every folder has been copied. A run that was cut
 * off earlier starts over and passes by the copies that are already complete.
 */
export async function backupWorkspaceSkillsBeforeMigration(
  workspaces: WorkspaceSkills,
  places: WorkspaceSkillPlaces,
  workspaceSlug: string,
  startedAt: string,
): Promise<void> {
  const backup = join(storageOf(places), BACKUP);
  // Named after the start of the migration, so a repeated run with the same start finds its
  // record. Colons may not stand in file names on Windows: `03:04:05.678Z` becomes
  // `03-04-05-678Z`.
  const path = join(backup, `skill-system-${startedAt.replaceAll(/[:.]/g, "-")}.json`);
  if (existsSync(path)) return;
  const sources: Record<string, unknown> = {};
  for (const folder of workspaces.skillFoldersOf(workspaceSlug)) {
    const place = relative(dirname(places.active), folder.path).replaceAll("\\", "/");
    try {
      const mark = readSourceMark(folder.path);
      if (mark) sources[place] = mark;
    } catch {
      sources[place] = "unreadable";
    }
    const copy = join(backup, "skills", place);
    if (existsSync(copy)) continue;
    // Copied under another name, flushed and only then renamed, so that `copy` never exists half
    // filled; the check above relies on this. Leftovers of a run that was cut off are cleared
    // first.
    const unfinished = `${copy}.unfinished`;
    await rm(unfinished, { recursive: true, force: true });
    await cp(folder.path, unfinished, { recursive: true, verbatimSymlinks: true });
    await flushAll(unfinished);
    renamePatiently(unfinished, copy);
  }
  const { globalSkills } = workspaces.readWorkspaceSkillOverrides(workspaceSlug);
  // Null tells that there was no file, as opposed to one without any overrides.
  const skillOverrides = existsSync(places.overridesPath) ? { schemaVersion: 1, globalSkills } : null;
  const content = { schemaVersion: 2, migrationStartedAt: startedAt, skillOverrides, sources };
  await atomicWriteFile(path, `${JSON.stringify(content, null, 2)}\n`);
}

/** Takes the folder out of the workspace. An earlier one that was retired is never written over. */
export async function retireLegacySkillCopy(
  places: WorkspaceSkillPlaces,
  folder: string,
  slug: string,
  isActive: boolean,
): Promise<void> {
  const target = join(storageOf(places), BACKUP, "retired-skills", isActive ? "active" : "inactive", slug);
  if (existsSync(target)) {
    // With equal content the earlier one serves as the backup and the folder is merely deleted
    // below. Otherwise this throws before anything is removed, and both stay.
    if ((await fingerprintSkillContent(target)) !== (await fingerprintSkillContent(folder))) {
      throw new Error(`历史 Skill 退休目标已存在且正文不一致: ${slug}`);
    }
  } else {
    await mkdir(dirname(target), { recursive: true, mode: 0o700 });
    return renamePatiently(folder, target);
  }
  await rm(folder, { recursive: true });
}
