/** The default Skills that a person has changed become global Skills of their own. */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { isReplacementName } from "../../files";
import { namesIn } from "../../files/disk-names";
import { fingerprintSkillContent } from "../content-hash";
import { buildGlobalSkillRecord, type GlobalSkills } from "../global-skills";
import { isSkillFolder } from "../skill-files";
import { copySkillDirectory } from "../skill-folder";
import { openSyncState } from "../sync-state";
import type { BuiltinCandidates } from "./candidates";
import { replaceFailure, type MigrationStateFile, type SkillSystemMigrationState } from "./state";

export async function migrateLegacyMasterSkills(
  state: SkillSystemMigrationState,
  save: MigrationStateFile["write"],
  { directory, globals, builtins }: { directory: string; globals: GlobalSkills; builtins: BuiltinCandidates },
): Promise<{ migrated: number; failed: string[] }> {
  const result = { migrated: 0, failed: [] as string[] };
  const names = (await namesIn(directory)).filter((name) => !isReplacementName(name));
  if (names.length === 0) return result;
  const copies = openSyncState(directory).read().value;

  for (const name of names) {
    const folder = join(directory, name);
    if (state.migratedLegacyMasters.includes(name) || !isSkillFolder(folder)) continue;
    const subject = `legacy-master/${name}`;
    try {
      const builtin = builtins.of(name);
      const isUnchanged =
        copies.get(name)?.owner === "managed" || builtin?.fingerprint === (await fingerprintSkillContent(folder));
      if (!isUnchanged) {
        const source = builtin && {
          sourceSkillId: builtin.skillId,
          sourceSkillType: "builtin-meta" as const,
          sourceVersion: builtin.version,
          copiedAt: new Date().toISOString(),
        };
        const record = buildGlobalSkillRecord(folder, randomUUID(), "user-global", source);
        await globals.put({ ...record, slug: builtins.currentSlug(name) }, (target) =>
          copySkillDirectory(folder, target),
        );
        result.migrated++;
      }
      state.migratedLegacyMasters.push(name);
      replaceFailure(state, subject);
    } catch (error) {
      const message = (error as Error).message;
      result.failed.push(`${subject}: ${message}`);
      replaceFailure(state, subject, message);
    }
    save(state);
  }
  return result;
}
