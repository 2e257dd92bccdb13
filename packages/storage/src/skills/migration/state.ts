/*
 * Keeps the progress of the migration in one JSON file. On reading, the fields are checked one by
 * one, and what does not fit falls back to a default. Callers change the state object that they
 * have read and hand it back to write; replaceFailure changes the list of failures in that object
 * but saves nothing itself.
 */
import { isRecord } from "@riziro/shared";
import { createJsonDocument } from "../../files";

/** How far the Skills of earlier versions have come. Whatever is not done yet is tried again at the next start. */
export interface SkillSystemMigrationState {
  schemaVersion: number;
  status: "in-progress" | "completed" | "failed";
  startedAt: string;
  completedAt?: string;
  completedWorkspaces: string[];
  migratedLegacyMasters: string[];
  /** By folder name: what the default Skills held when all this began. */
  masterFingerprints?: Record<string, string>;
  /** "<what>: <why>" */
  failedEntries: string[];
}

export const MIGRATION_VERSION = 3;

export type MigrationStateFile = ReturnType<typeof openMigrationState>;

export function openMigrationState(path: string) {
  const file = createJsonDocument<Record<string, unknown>>({
    path,
    initial: () => ({}),
    parse(stored) {
      if (!isRecord(stored)) throw new Error("no migration state");
      return stored;
    },
  });
  return {
    readSkillSystemMigrationState(): SkillSystemMigrationState {
      const stored = file.read().value;
      // State of another version is reported as version 1 without completed workspaces, so none of
      // them counts as done. The migrated masters are carried over, as a second pass would make
      // second global Skills of them.
      const isCurrent = stored.schemaVersion === MIGRATION_VERSION;
      // Anything but the two final words, a missing status included, reads as in progress.
      const status = stored.status === "completed" || stored.status === "failed" ? stored.status : "in-progress";
      return {
        schemaVersion: isCurrent ? MIGRATION_VERSION : 1,
        status,
        startedAt: typeof stored.startedAt === "string" ? stored.startedAt : new Date().toISOString(),
        ...(status === "completed" && typeof stored.completedAt === "string" && { completedAt: stored.completedAt }),
        completedWorkspaces: isCurrent ? textsOf(stored.completedWorkspaces) : [],
        migratedLegacyMasters: textsOf(stored.migratedLegacyMasters),
        ...(isRecord(stored.masterFingerprints) && {
          masterFingerprints: stored.masterFingerprints as Record<string, string>,
        }),
        failedEntries: textsOf(stored.failedEntries),
      };
    },
    write: (state: SkillSystemMigrationState): void => file.write({ ...state }),
  };
}

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((text): text is string => typeof text === "string") : [];

/** Each thing has one failure at most: its last. */
export function replaceFailure(state: SkillSystemMigrationState, subject: string, message?: string): void {
  // The colon and the space belong to the prefix: clearing "w" must not take "w2: ..." with it.
  const others = state.failedEntries.filter((entry) => !entry.startsWith(`${subject}: `));
  // An undefined message clears the failure, while an empty one is still recorded.
  state.failedEntries = message === undefined ? others : [...others, `${subject}: ${message}`];
}
