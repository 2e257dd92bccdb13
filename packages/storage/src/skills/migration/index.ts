/** Brings the Skills of earlier versions to their present places. It can be cut off anywhere, and repeated. */
import type { GlobalSkills } from "../global-skills";
import type { WorkspaceSkillPlaces, WorkspaceSkills } from "../workspace-skills";
import { backupWorkspaceSkillsBeforeMigration, retireLegacySkillCopy } from "./backup";
import { readBuiltinCandidates } from "./candidates";
import { migrateLegacyMasterSkills, noteMasterFingerprints } from "./legacy-masters";
import { MIGRATION_VERSION, openMigrationState, replaceFailure } from "./state";
import { migrateWorkspaceCopy } from "./workspace-copies";

interface SkillMigrationPorts {
  statePath: string;
  /** Where earlier versions kept the default Skills, for the person to change. */
  masterDirectory: string;
  globals: GlobalSkills;
  workspaces: WorkspaceSkills;
  placesOf(workspaceSlug: string): WorkspaceSkillPlaces;
  /** Others work with the workspace's files too, and no earlier version has put a Skill there. */
  isProject(workspaceSlug: string): boolean;
}

interface SkillMigrationResult {
  migrated: number;
  /** Copies whose origin nobody can tell for sure. */
  unknown: number;
  legacyMasters: number;
  /**
   * Workspaces stand here as `slug: message`, after the failures of the masters. A single entry
   * makes the whole run end as failed.
   */
  failed: string[];
}

/**
 * The version alone does not settle it: a run with failures writes the current version too, and
 * must be repeated.
 */
export function isSkillMigrationNeeded(statePath: string): boolean {
  const { schemaVersion, status } = openMigrationState(statePath).readSkillSystemMigrationState();
  return schemaVersion !== MIGRATION_VERSION || status !== "completed";
}

/**
 * Masters come first, then one workspace after the other. The state is written between these
 * steps, so a run that is cut off keeps what it has noted. A workspace that fails does not keep
 * the next ones from their turn.
 */
export async function runSkillSystemMigration(ports: SkillMigrationPorts): Promise<SkillMigrationResult> {
  const { globals, workspaces, masterDirectory } = ports;
  const { readSkillSystemMigrationState, write } = openMigrationState(ports.statePath);
  const state = readSkillSystemMigrationState();
  // Noted and written before any master is migrated, so that a repeated run still has the
  // fingerprints with which workspace copies are compared.
  await noteMasterFingerprints(state, masterDirectory);
  write(state);
  const builtins = await readBuiltinCandidates(globals);
  const masters = await migrateLegacyMasterSkills(state, write, { directory: masterDirectory, globals, builtins });
  const result = { migrated: 0, unknown: 0, legacyMasters: masters.migrated, failed: [...masters.failed] };

  for (const slug of workspaces.listSkillWorkspaceSlugs()) {
    if (ports.isProject(slug)) continue;
    try {
      const places = ports.placesOf(slug);
      await backupWorkspaceSkillsBeforeMigration(workspaces, places, slug, state.startedAt);
      // Read anew at each call, because `setOverride` writes the whole set. With a set read once
      // per workspace, the override for a second folder would wipe out that for the first.
      const overrides = () => workspaces.readWorkspaceSkillOverrides(slug).globalSkills;
      for (const folder of workspaces.skillFoldersOf(slug)) {
        const outcome = await migrateWorkspaceCopy(folder, {
          masterFingerprints: state.masterFingerprints ?? {},
          builtins,
          ownGlobals: globals.list().filter(({ type }) => type === "user-global"),
          overrideOf: (skillId) => overrides()[skillId],
          setOverride: (skillId, override) =>
            workspaces.writeWorkspaceSkillOverrides(slug, {
              schemaVersion: 1,
              globalSkills: { ...overrides(), [skillId]: override },
            }),
          retire: ({ path, isActive, ...retired }) => retireLegacySkillCopy(places, path, retired.slug, isActive),
        });
        // The other outcomes are named like the counters in `result`, so a new outcome needs a
        // counter of its own.
        if (outcome !== "kept") result[outcome]++;
      }
      // A repeated run goes through finished workspaces again; the set keeps their slugs from
      // being listed twice.
      state.completedWorkspaces = [...new Set([...state.completedWorkspaces, slug])];
      replaceFailure(state, slug);
    } catch (error) {
      const message = (error as Error).message;
      console.warn(`[全局 Skill] 迁移工作区 Skill 失败 (${slug}):`, error);
      result.failed.push(`${slug}: ${message}`);
      replaceFailure(state, slug, message);
    }
    // Written after success and failure alike, before the next workspace is touched.
    write(state);
  }

  // The time of an earlier completion is dropped, so a failed run does not carry it on; a complete
  // one sets a new time and empties the list of failures.
  const { completedAt: _, ...others } = state;
  const isComplete = result.failed.length === 0;
  write({
    ...others,
    schemaVersion: MIGRATION_VERSION,
    status: isComplete ? "completed" : "failed",
    ...(isComplete && { completedAt: new Date().toISOString(), failedEntries: [] }),
  });
  return result;
}
