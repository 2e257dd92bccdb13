import { request } from "./row";
import type {
  GlobalSkillDeleteBlockers,
  GlobalSkillRecord,
  MasterSkillSnapshot,
  MasterSkillSummary,
  OtherWorkspaceSkills,
  SkillCard,
  SkillCardPatch,
  SkillCardTarget,
  SkillConflict,
  WorkspaceSkill,
  WorkspaceSkillCopyResult,
  WorkspaceSkillOverrides,
} from "./types/skill";
import type { TextFileContent, TextFileTree } from "./types/text-file";

/** Skills of the user, of each workspace, and the built-in library. */
export const skillMessages = {
  "global-skill:list": request<[workspaceSlug?: string], GlobalSkillRecord[]>().scoped("globalSkill.list"),
  "global-skill:read": request<[skillId: string], string>().scoped("globalSkill.read"),
  "global-skill:read-card": request<[skillId: string], SkillCard>().scoped("globalSkill.readCard"),
  "global-skill:write-card": request<[skillId: string, patch: SkillCardPatch], SkillCard>().scoped(
    "globalSkill.writeCard",
  ),
  "global-skill:read-workspace-copy": request<[workspaceSlug: string, workspaceSkillId: string], string>().scoped(
    "globalSkill.readWorkspaceCopy",
  ),
  "global-skill:save-workspace-copy": request<
    [workspaceSlug: string, workspaceSkillId: string, content: string],
    void
  >().scoped("globalSkill.saveWorkspaceCopy"),
  "global-skill:save": request<
    [skillId: string, content: string, workspaceSlug: string, scope?: string],
    GlobalSkillRecord | WorkspaceSkillCopyResult
  >()
    .sending((skillId: string, content: string, workspaceSlug?: string | null, scope?: string) => [
      skillId,
      content,
      workspaceSlug ?? "",
      scope,
    ])
    .scoped("globalSkill.save"),
  "global-skill:copy-to-user": request<[skillId: string, slug?: string], GlobalSkillRecord>().scoped(
    "globalSkill.copyToUser",
  ),
  "global-skill:create-user": request<
    [slug: string, name: string, description: string, content: string, importMarkdown?: boolean],
    GlobalSkillRecord
  >().scoped("globalSkill.createUser"),
  "global-skill:copy-to-workspace": request<
    [skillId: string, workspaceSlug: string],
    WorkspaceSkillCopyResult
  >().scoped("globalSkill.copyToWorkspace"),
  "global-skill:delete-user": request<[skillId: string, confirmationToken?: string], void>().scoped(
    "globalSkill.deleteUser",
  ),
  "global-skill:get-delete-blockers": request<[skillId: string], GlobalSkillDeleteBlockers>().scoped(
    "globalSkill.getDeleteBlockers",
  ),
  "global-skill:set-enabled": request<[workspaceSlug: string, skillId: string, enabled: boolean], void>().scoped(
    "globalSkill.setEnabled",
  ),
  "global-skill:restore": request<[workspaceSlug: string, skillId: string], void>().scoped("globalSkill.restore"),
  "global-skill:get-overrides": request<[workspaceSlug: string], WorkspaceSkillOverrides>().scoped(
    "globalSkill.getOverrides",
  ),

  "skill-master:list": request<[], MasterSkillSummary[]>().scoped("skillMaster.list"),
  "skill-master:read": request<[slug: string], string>().scoped("skillMaster.read"),
  "skill-master:save": request<[slug: string, content: string, note?: string], never>().scoped("skillMaster.save"),
  "skill-master:rename-meta": request<[slug: string, patches: unknown], never>().scoped("skillMaster.renameMeta"),
  "skill-master:list-history": request<[slug: string], MasterSkillSnapshot[]>().scoped("skillMaster.listHistory"),
  "skill-master:rollback": request<[slug: string, snapshotId: string, note?: string], never>().scoped(
    "skillMaster.rollback",
  ),
  "skill-master:sync-to-workspaces": request<
    [slug: string, targetWorkspaceSlugs?: string[], options?: unknown],
    never
  >().scoped("skillMaster.syncToWorkspaces"),
  "skill-master:detect-conflict": request<[workspaceSlug: string, skillSlug: string], SkillConflict>().scoped(
    "skillMaster.detectConflict",
  ),

  "agent:get-skills": request<[workspaceSlug: string], WorkspaceSkill[]>().scoped("getWorkspaceSkills"),
  "agent:get-skills-dir": request<[workspaceSlug: string], string>().scoped("getWorkspaceSkillsDir"),
  "agent:create-skill": request<
    [workspaceSlug: string, skillSlug: string, name: string, description: string, content: string],
    void
  >().scoped("createWorkspaceSkill"),
  "agent:promote-skill-to-global": request<
    [workspaceSlug: string, skillSlug: string, targetWorkspaceSlugs: string[], keepWorkspaceCopy: boolean],
    GlobalSkillRecord
  >()
    .sending(
      (workspaceSlug: string, skillSlug: string, targetWorkspaceSlugs: string[], keepWorkspaceCopy: boolean = true) => [
        workspaceSlug,
        skillSlug,
        targetWorkspaceSlugs,
        keepWorkspaceCopy,
      ],
    )
    .scoped("promoteWorkspaceSkillToGlobal"),
  "agent:delete-skill": request<[workspaceSlug: string, skillSlug: string], void>().scoped("deleteWorkspaceSkill"),
  "agent:toggle-skill": request<
    [workspaceSlug: string, skillSlug: string, enabled: boolean, sourceSkillId?: string],
    void
  >().scoped("toggleWorkspaceSkill"),
  "agent:get-other-workspace-skills": request<[currentSlug: string], OtherWorkspaceSkills[]>().scoped(
    "getOtherWorkspaceSkills",
  ),
  "agent:get-default-skill-slugs": request<[], string[]>().scoped("getDefaultSkillSlugs"),
  "agent:import-skill-from-workspace": request<
    [targetSlug: string, sourceSlug: string, skillSlug: string],
    WorkspaceSkill
  >().scoped("importSkillFromWorkspace"),
  /** The person chooses the folder, on this machine. Null when they chose none. */
  "agent:import-skill-folder": request<[workspaceSlug: string], WorkspaceSkill[] | null>().as("importSkillFolder"),
  "agent:update-skill-from-source": request<[targetSlug: string, skillSlug: string], WorkspaceSkill>().scoped(
    "updateSkillFromSource",
  ),
  "agent:read-skill-content": request<[workspaceSlug: string, skillSlug: string], string>().scoped("readSkillContent"),
  "agent:write-skill-content": request<[workspaceSlug: string, skillSlug: string, content: string], void>().scoped(
    "writeSkillContent",
  ),
  "agent:read-skill-card": request<[workspaceSlug: string, skillSlug: string], SkillCard>().scoped("readSkillCard"),
  "agent:write-skill-card": request<
    [workspaceSlug: string, skillSlug: string, patch: SkillCardPatch],
    SkillCard
  >().scoped("writeSkillCard"),
  "agent:resolve-skill-card-reminder": request<
    [target: SkillCardTarget, decision: "create" | "dismiss"],
    void
  >().scoped("resolveSkillCardReminder"),
  "agent:list-skill-files": request<[workspaceSlug: string, skillSlug: string], TextFileTree>().scoped(
    "listSkillFiles",
  ),
  "agent:read-skill-file": request<
    [workspaceSlug: string, skillSlug: string, relativePath: string],
    TextFileContent
  >().scoped("readSkillFile"),
  "agent:write-skill-file": request<
    [workspaceSlug: string, skillSlug: string, relativePath: string, content: string],
    void
  >().scoped("writeSkillFile"),
  "agent:create-skill-entry": request<
    [workspaceSlug: string, skillSlug: string, relativePath: string, type: "directory" | "file"],
    void
  >().scoped("createSkillEntry"),
  "agent:delete-skill-entry": request<[workspaceSlug: string, skillSlug: string, relativePath: string], void>().scoped(
    "deleteSkillEntry",
  ),
  "agent:rename-skill-entry": request<
    [workspaceSlug: string, skillSlug: string, fromRelative: string, toRelative: string],
    void
  >().scoped("renameSkillEntry"),
};
