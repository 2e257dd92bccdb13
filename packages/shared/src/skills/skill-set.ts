/** The Skills that one workspace has: the global ones and its own, which win. */
import { toSlugKey } from "../paths";

export type GlobalSkillType = "user-global" | "builtin-meta";

/** The global Skill that a folder was copied from. */
export interface SkillOrigin {
  sourceSkillId?: string;
  sourceSkillType?: GlobalSkillType;
  sourceVersion?: string;
  copiedAt?: string;
}

/** One Skill folder of a workspace. */
export interface WorkspaceSkillCopy extends SkillOrigin {
  workspaceSkillId: string;
  /** The folder's name. */
  slug: string;
  name: string;
  version: string;
  path: string;
  scope: "workspace";
  actualSource: "workspace";
  replacementForSkillId?: string;
  sourceStatus?: string;
}

/** What is recorded of a global Skill. */
export interface StoredGlobalSkill {
  schemaVersion: 1;
  skillId: string;
  slug: string;
  type: GlobalSkillType;
  version: string;
  name: string;
  description?: string;
  createdAt: string;
  updatedAt: string;
  /** Of a copy of another global Skill. */
  source?: SkillOrigin;
  /** It has come from another computer, and nobody has switched it on yet: it is off wherever nothing else was said. */
  awaitsPerson?: true;
  /** The person has chosen its workspaces: it is off wherever nothing else was said, also in those that come later. */
  onlyWhereChosen?: true;
  /** The workspace whose Skill is becoming this one. What was cut off with the program keeps it, and the next try goes on. */
  promotedFrom?: string;
}

/** A global Skill as the merge receives it. */
export interface LocatedGlobalSkill extends Pick<
  StoredGlobalSkill,
  "skillId" | "slug" | "name" | "version" | "type" | "source"
> {
  path: string;
}

interface GlobalSkillEntry extends SkillOrigin {
  slug: string;
  name: string;
  version: string;
  path: string;
  scope: "global";
  actualSource: "global";
  /** The own id and type of this Skill. */
  sourceSkillId: string;
  sourceSkillType: GlobalSkillType;
  sourceStatus: "available";
}

export type SkillSetEntry = GlobalSkillEntry | WorkspaceSkillCopy;

interface SkillSetDiagnostic {
  code: "replacement-missing" | "workspace-slug-conflict";
  skillId?: string;
  slug: string;
  message: string;
}

/** What is in force for the global Skills in a workspace. One that is not named is on. */
export interface WorkspaceSkillOverrides {
  schemaVersion: 1;
  /** By the global Skill's id. */
  globalSkills: Record<string, GlobalSkillOverride>;
}

export interface GlobalSkillOverride {
  enabled: boolean;
  /** The workspace's copy that stands in for it. */
  replacementWorkspaceSkillSlug?: string;
  replacementWorkspaceSkillId?: string;
  disabledReason?: SkillDisabledReason;
  updatedAt?: string;
}

export type SkillDisabledReason =
  | "replaced-by-workspace-copy"
  | "legacy-meta-copy"
  | "modified-legacy-copy"
  | "preserved-legacy-disabled-copy"
  /** It has come from another computer. Nobody has decided against it. */
  | "awaits-person";

export const isReplaced = (override: GlobalSkillOverride | undefined): boolean =>
  Boolean(override?.replacementWorkspaceSkillId ?? override?.replacementWorkspaceSkillSlug);

/** Whether this copy is the one that stands in for the global Skill. Old marks name only its folder. */
export function isReplacementOf(
  skillId: string,
  override: GlobalSkillOverride | undefined,
  copy: Pick<WorkspaceSkillCopy, "workspaceSkillId" | "sourceSkillId">,
): boolean {
  if (!override || !isReplaced(override)) return false;
  const { replacementWorkspaceSkillId: id } = override;
  return id ? copy.workspaceSkillId === id : copy.sourceSkillId === skillId;
}

export interface SkillSetParts {
  overrides: WorkspaceSkillOverrides;
  /** The workspace's Skills that are switched on. */
  local: readonly WorkspaceSkillCopy[];
  localAll: readonly WorkspaceSkillCopy[];
  globals: readonly LocatedGlobalSkill[];
}

export interface SkillSet {
  /** Empty until the set lies in a folder of its own. */
  path: string;
  skills: SkillSetEntry[];
  diagnostics: SkillSetDiagnostic[];
}

export function mergeSkillSets({ overrides, local, localAll, globals }: SkillSetParts): SkillSet {
  const skills: SkillSetEntry[] = [];
  const diagnostics: SkillSetDiagnostic[] = [];
  const conflict = (slug: string, message: string, skillId?: string) =>
    void diagnostics.push({ code: "workspace-slug-conflict", ...(skillId && { skillId }), slug, message });
  const overrideOf = (skillId: string) => overrides.globalSkills[skillId];

  const kept = local.filter((copy) => {
    const source = globals.find(({ skillId }) => skillId === copy.sourceSkillId);
    const override = source && overrideOf(source.skillId);
    if (!source || !override) return true;
    if (override.enabled) return isReplaced(override);
    return !isReplaced(override) || isReplacementOf(source.skillId, override, copy);
  });
  const localKeys = new Set(kept.map(({ slug }) => toSlugKey(slug)));
  const taken = new Set<string>();

  for (const { skillId, slug, name, version, type, source, path } of globals) {
    const override = overrideOf(skillId);
    const key = toSlugKey(slug);
    if (override?.enabled === false) {
      if (isReplaced(override) && !localAll.some((copy) => isReplacementOf(skillId, override, copy))) {
        const message = `工作区副本不存在或已禁用，原全局 Skill 仍保持禁用: ${slug}`;
        const missing = override.replacementWorkspaceSkillSlug ?? slug;
        diagnostics.push({ code: "replacement-missing", skillId, slug: missing, message });
      }
    } else if (localKeys.has(key)) {
      conflict(slug, `工作区 Skill 与全局 Skill 同名，已按工作区优先加载: ${slug}`, skillId);
    } else if (taken.has(key)) {
      conflict(slug, `重复全局 Skill 已忽略: ${slug}`, skillId);
    } else {
      taken.add(key);
      const place = { slug, name, version, path, scope: "global", actualSource: "global" } as const;
      const itself = { sourceSkillId: skillId, sourceSkillType: type, sourceStatus: "available" } as const;
      skills.push({ ...source, ...place, ...itself });
    }
  }
  for (const copy of kept) {
    const key = toSlugKey(copy.slug);
    if (taken.has(key)) {
      conflict(copy.slug, `重复 Skill 已忽略: ${copy.slug}`);
    } else {
      taken.add(key);
      skills.push(copy);
    }
  }
  return { path: "", skills, diagnostics };
}
