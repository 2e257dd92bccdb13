/**
 * Earlier versions copied each default Skill into every workspace. An untouched copy makes way for the shipped Skill; a
 * changed one stands in for it here; whatever is uncertain stays the workspace's own.
 */
import { toSlugKey } from "@riziro/shared/paths";
import type { GlobalSkillOverride } from "@riziro/shared/skills";
import { fingerprintSkillContent } from "../content-hash";
import type { GlobalSkill } from "../global-skills";
import { identifySkill, readSourceMark, writeSourceMark } from "../source-mark";
import type { FoundSkillFolder } from "../workspace-skills";
import type { BuiltinCandidates } from "./candidates";

interface CopyMigration {
  /** Of the default Skills that the copies were made of. */
  masterFingerprints: Readonly<Record<string, string>>;
  /** Those of the person, with the default Skills that they have changed. */
  ownGlobals: readonly GlobalSkill[];
  builtins: BuiltinCandidates;
  /**
   * Undefined means that nothing has been decided for that Skill here.
   */
  overrideOf(skillId: string): GlobalSkillOverride | undefined;
  setOverride(skillId: string, override: GlobalSkillOverride): void;
  retire(folder: FoundSkillFolder): Promise<void>;
}

/**
 * Decides by content first and by marks second. A copy equal to the shipped or the noted default
 * Skill is retired, a changed one of known origin is marked and put in the shipped Skill's place,
 * and one whose origin cannot be told is marked and stays. With "kept" no mark is written here,
 * though an override may have been added.
 */
export async function migrateWorkspaceCopy(
  folder: FoundSkillFolder,
  { masterFingerprints, builtins, ownGlobals, overrideOf, setOverride, retire }: CopyMigration,
): Promise<"migrated" | "unknown" | "kept"> {
  const { slug, path, isActive } = folder;
  const mark = readSourceMark(path);
  const now = new Date().toISOString();
  const override = (skillId: string, values: Omit<GlobalSkillOverride, "updatedAt">) =>
    setOverride(skillId, { ...values, updatedAt: now });

  const sameName = builtins.of(slug);
  const decided = sameName && overrideOf(sameName.skillId);
  // Done means that a decision exists, that no workspace copy replaces the Skill, and that on or
  // off agrees with the folder's place. If the mark names the same Skill as well, the content need
  // not be read.
  const isDone = decided && !decided.replacementWorkspaceSkillId && decided.enabled === isActive;
  if (isDone && mark?.sourceSkillId === sameName.skillId) return "kept";

  const isMasterCopy = mark?.sourceKind === "master";
  const fingerprint = await fingerprintSkillContent(path);
  // A copy whose mark names no master is looked up under its own folder name.
  const master = mark?.masterSlug ?? slug;
  const baseline = baselineOf(master);
  const named = isMasterCopy ? builtins.of(mark.masterSlug) : undefined;
  // The mark's word comes first. Without it, a baseline noted for that name has to vouch for the
  // copy.
  const reference = named ?? baseline?.builtin;
  if (!isActive && (isMasterCopy || baseline?.fingerprint === fingerprint)) {
    // What the person has made of that default Skill is off here, too.
    const key = toSlugKey(builtins.currentSlug(master));
    const changed = ownGlobals.find((own) => toSlugKey(own.slug) === key);
    // A choice already made for it is left alone.
    if (changed && !overrideOf(changed.skillId)) {
      override(changed.skillId, { enabled: false, disabledReason: "legacy-meta-copy" });
    }
  }
  // The content may equal what ships now or what the default Skill held at the beginning. A copy
  // of an older text thus still counts as untouched after the program has renewed its Skill: the
  // first comparison fails, the second holds.
  if (reference && (named?.fingerprint === fingerprint || baseline?.fingerprint === fingerprint)) {
    // First the decision: killed in between, a Skill that was off must not be on.
    override(reference.skillId, isActive ? { enabled: true } : { enabled: false, disabledReason: "legacy-meta-copy" });
    await retire(folder);
    return "migrated";
  }

  const status = mark?.sourceStatus;
  // These marks are written further down, so such a copy was judged in an earlier run. An
  // uncertain one is settled as well if it is marked as a master's copy.
  const isSettled = status === "modified-legacy-copy" || status === "preserved-legacy-disabled-copy";
  if (isSettled || (status === "uncertain-legacy-copy" && isMasterCopy)) {
    return "kept";
  }
  if (mark?.sourceSkillId) {
    const { workspaceSkillId } = identifySkill(path);
    // An existing override is respected. Otherwise an active copy takes the Skill's place, and an
    // inactive one turns it off.
    if (!overrideOf(mark.sourceSkillId)) {
      override(
        mark.sourceSkillId,
        isActive
          ? {
              enabled: false,
              replacementWorkspaceSkillSlug: slug,
              replacementWorkspaceSkillId: workspaceSkillId,
              disabledReason: "replaced-by-workspace-copy",
            }
          : { enabled: false, disabledReason: "legacy-meta-copy" },
      );
    }
    return "kept";
  }

  const { workspaceSkillId } = identifySkill(path);
  // Both are needed: the Skill that the copy is of, and a baseline from which its content departs.
  // The mark keeps its other fields, and its new status lets the next run find the copy settled.
  if (reference && baseline) {
    const reason = isActive ? "modified-legacy-copy" : "preserved-legacy-disabled-copy";
    writeSourceMark(path, {
      ...mark,
      workspaceSkillId,
      sourceSkillId: reference.skillId,
      sourceSkillType: "builtin-meta",
      sourceVersion: mark?.sourceVersion ?? reference.version,
      copiedAt: mark?.importedAt ?? now,
      scope: "workspace",
      replacementForSkillId: reference.skillId,
      overrideReason: reason,
      sourceStatus: reason,
      migrationReason: "来源可靠但内容指纹与官方基线不一致，按独立工作区副本保留",
    });
    // Off in either case: an active copy stands in for the Skill, and an inactive one means that
    // it was off here.
    override(reference.skillId, {
      enabled: false,
      replacementWorkspaceSkillSlug: slug,
      replacementWorkspaceSkillId: workspaceSkillId,
      disabledReason: reason,
    });
    return "migrated";
  }
  const own = { ...mark, workspaceSkillId, scope: "workspace" } as const;
  // This is a master's copy without a usable baseline, such as one whose mark names a Skill that
  // does not ship.
  if (isMasterCopy) {
    const migrationReason = `旧元 Skill 来源无法可靠匹配或基线缺失: ${mark.masterSlug ?? slug}`;
    writeSourceMark(path, { ...own, sourceStatus: "uncertain-legacy-copy", migrationReason });
    return "unknown";
  }
  // Here just the name speaks for a default Skill. No baseline was found for it, or the function
  // would have returned above.
  if (!mark && sameName) {
    const migrationReason = `疑似元 Skill 但缺少可靠来源标记: ${slug}`;
    writeSourceMark(path, { ...own, sourceStatus: "unknown-legacy", migrationReason });
    return "unknown";
  }
  return "kept";

  /** The default Skill that the workspace's copy was made of. */
  function baselineOf(name: string) {
    const builtin = builtins.of(name);
    // The fingerprint may be noted under the old folder name or under the slug of today. Without
    // it, or without a shipped Skill, there is no baseline.
    const fingerprint = masterFingerprints[name] ?? masterFingerprints[builtins.currentSlug(name)];
    return builtin && fingerprint ? { builtin, fingerprint } : undefined;
  }
}
