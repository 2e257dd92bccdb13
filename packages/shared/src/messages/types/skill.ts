import type { GlobalSkillOverride, GlobalSkillType, SkillManifest, SkillOrigin, StoredGlobalSkill } from "../../skills";

export type { SkillManifest } from "../../skills";

/** One Skill as a workspace lists it: its own, or a global one. */
export interface WorkspaceSkill {
  slug: string;
  name: string;
  description?: string;
  group?: string;
  icon?: string;
  version?: string;
  enabled: boolean;
  workspaceSkillId?: string;
  actualSource?: SkillSource;
  sourceSkillId?: string;
  sourceSkillType?: GlobalSkillType;
  sourceVersion?: string;
  copiedAt?: string;
  replacementForSkillId?: string;
  sourceStatus?: string;
  importSource?: {
    workspaceSkillId?: string;
    sourceWorkspaceSlug: string;
    sourceWorkspaceName: string;
    importedAt: string;
    sourceVersion?: string;
  };
  hasUpdate?: boolean;
  /** The update would replace what was changed here since the import. */
  losesChanges?: boolean;
  needsCardReminder?: boolean;
  /** The Skill came with a project, and no agent gets it before the person has allowed it. */
  awaitsApproval?: boolean;
  /** Why no agent ever gets it, for the person to read. */
  fault?: string;
}

type SkillSource = "workspace" | "global" | "none";

/** A global Skill; in a list also with its state in one workspace. */
export interface GlobalSkillRecord extends StoredGlobalSkill, SkillOrigin {
  /** Only for a list that is no workspace's. */
  needsCardReminder?: boolean;
  enabledInWorkspace?: boolean;
  replacedInWorkspace?: boolean;
  actualSource?: SkillSource;
  sourceStatus?: string;
  workspaceSkillId?: string;
  replacementForSkillId?: string;
}

/** A workspace's own copy now stands in for the global Skill there. */
export interface WorkspaceSkillCopyResult {
  skill: GlobalSkillRecord;
  workspaceSlug: string;
  workspaceSkillSlug: string;
  workspaceSkillId: string;
  override: GlobalSkillOverride;
}

export interface GlobalSkillDeleteBlockers {
  skillId: string;
  skillType: GlobalSkillType;
  references: {
    workspaceSlug: string;
    workspaceName: string;
    status: "replaced-by-workspace-copy" | "disabled" | "workspace-only" | "enabled";
    actualSource: SkillSource;
    reason: string;
    blocksDeletion: boolean;
    workspaceSkillId?: string;
  }[];
}

export interface MasterSkillSnapshot {
  snapshotId: string;
  version: string;
  createdAt: string;
}

export interface OtherWorkspaceSkills {
  workspaceSlug: string;
  workspaceName: string;
  skills: { slug: string; name: string; description?: string; version?: string }[];
}

export interface SkillCard {
  present: boolean;
  manifest?: SkillManifest;
  doctor: { code: string; severity: "error" | "warning" | "info"; field?: string; message: string }[];
}

/** Absent fields stay; null or an empty text removes one; groups are merged key by key. */
export type SkillCardPatch = {
  [Field in keyof SkillManifest]?: SkillManifest[Field] | Record<string, unknown> | null;
};

export type SkillCardTarget =
  | { scope: "workspace"; workspaceSlug: string; skillSlug: string; workspaceSkillId?: string }
  | { scope: "global"; skillId: string };
