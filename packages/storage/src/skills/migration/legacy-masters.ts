/** The default Skills that a person has changed become global Skills of their own. */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { isReplacementName } from "../../files";
import { namesIn } from "../../files/disk-names";
import { fingerprintSkillContent, hasRecordedContent } from "../content-hash";
import { buildGlobalSkillRecord, type GlobalSkills } from "../global-skills";
import { isSkillFolder } from "../skill-files";
import { copySkillDirectory } from "../skill-folder";
import { openSyncState } from "../sync-state";
import type { BuiltinCandidates } from "./candidates";
import { replaceFailure, type MigrationStateFile, type SkillSystemMigrationState } from "./state";

/**
 * What the default Skills held before the program renewed them: copies of them are known by that. It is noted before
 * anything else is done, because whatever has failed is tried again when they are new.
 */
export async function noteMasterFingerprints(state: SkillSystemMigrationState, directory: string): Promise<void> {
  // Fingerprints already in the state win, so a later run does not replace them with those of
  // renewed folders. An empty record counts as noted, too.
  if (state.masterFingerprints) return;
  const found: Record<string, string> = {};
  for (const { name, folder } of await masterSkillsIn(directory)) found[name] = await fingerprintSkillContent(folder);
  state.masterFingerprints = found;
}

async function masterSkillsIn(directory: string): Promise<{ name: string; folder: string }[]> {
  const names = (await namesIn(directory)).filter((name) => !isReplacementName(name));
  return names.map((name) => ({ name, folder: join(directory, name) })).filter(({ folder }) => isSkillFolder(folder));
}

/**
 * Each default Skill is judged by itself: a changed one is copied into the global Skills under a
 * new random id, an unchanged one is just noted as done. One that throws lands in failed with its
 * subject, and the loop goes on with the next.
 */
export async function migrateLegacyMasterSkills(
  state: SkillSystemMigrationState,
  save: MigrationStateFile["write"],
  { directory, globals, builtins }: { directory: string; globals: GlobalSkills; builtins: BuiltinCandidates },
): Promise<{ migrated: number; failed: string[] }> {
  const result = { migrated: 0, failed: [] as string[] };
  const masters = await masterSkillsIn(directory);
  if (masters.length === 0) return result;
  const copies = openSyncState(directory).read().value;

  for (const { name, folder } of masters) {
    // Without this a second run would copy the same folder again, under another id.
    if (state.migratedLegacyMasters.includes(name)) continue;
    const subject = `legacy-master/${name}`;
    try {
      const builtin = builtins.of(name);
      const copy = copies.get(name);
      // Either proof is enough: the recorded hash of a managed copy, or the same content as the
      // shipped Skill. With no shipped Skill of that name the second comparison is undefined
      // against a fingerprint, hence false.
      const isUnchanged =
        (copy?.owner === "managed" && (await hasRecordedContent(folder, copy.bundledHash))) ||
        builtin?.fingerprint === (await fingerprintSkillContent(folder));
      if (!isUnchanged) {
        const source = builtin && {
          sourceSkillId: builtin.skillId,
          sourceSkillType: "builtin-meta" as const,
          sourceVersion: builtin.version,
          copiedAt: new Date().toISOString(),
        };
        const record = buildGlobalSkillRecord(folder, randomUUID(), "user-global", source);
        // The slug comes from currentSlug and not from the record, because migrateWorkspaceCopy
        // looks for the changed Skill under that slug.
        await globals.put({ ...record, slug: builtins.currentSlug(name) }, (target) =>
          copySkillDirectory(folder, target),
        );
        result.migrated++;
      }
      // Reached after put has resolved, so a failed copy stays off the list and is tried again. An
      // unchanged Skill is listed as well.
      state.migratedLegacyMasters.push(name);
      replaceFailure(state, subject);
    } catch (error) {
      const message = (error as Error).message;
      result.failed.push(`${subject}: ${message}`);
      replaceFailure(state, subject, message);
    }
    // Written after each one, failed or not, so a stop later in the loop keeps what came before.
    save(state);
  }
  return result;
}
