import { request } from "./row";
import type {
  GlobalSkillDeleteBlockers,
  GlobalSkillRecord,
  MasterSkillSnapshot,
  OtherWorkspaceSkills,
  SkillCard,
  SkillCardPatch,
  SkillCardTarget,
  WorkspaceSkill,
  WorkspaceSkillCopyResult,
} from "./types/skill";
import type { TextFileContent, TextFileTree } from "./types/text-file";
import type { DroppedFile } from "./types/workspace";

/** Skills of the user, of each workspace, and the built-in library. */
export const skillMessages = {
  "global-skill:list": request<[workspaceSlug?: string], GlobalSkillRecord[]>()
    .servedByCore("resource", "globalSkill.list")
    .as("globalSkill.list"),
  "global-skill:read": request<[skillId: string], string>()
    .servedByCore("resource", "globalSkill.read")
    .as("globalSkill.read"),
  "global-skill:read-card": request<[skillId: string], SkillCard>()
    .servedByCore("resource", "globalSkill.readCard")
    .as("globalSkill.readCard"),
  "global-skill:write-card": request<[skillId: string, patch: SkillCardPatch], SkillCard>()
    .servedByCore("resource", "globalSkill.writeCard")
    .as("globalSkill.writeCard"),
  "global-skill:save": request<
    [skillId: string, content: string, workspaceSlug: string, scope?: string],
    GlobalSkillRecord | WorkspaceSkillCopyResult
  >()
    .servedByCore("resource", "globalSkill.save")
    .sending((skillId: string, content: string, workspaceSlug?: string | null, scope?: string) => [
      skillId,
      content,
      workspaceSlug ?? "",
      scope,
    ])
    .as("globalSkill.save"),
  "global-skill:copy-to-user": request<[skillId: string, slug?: string], GlobalSkillRecord>()
    .servedByCore("resource", "globalSkill.copyToUser")
    .as("globalSkill.copyToUser"),
  "global-skill:create-user": request<
    [slug: string, name: string, description: string, content: string, importMarkdown?: boolean],
    GlobalSkillRecord
  >()
    .servedByCore("resource", "globalSkill.createUser")
    .as("globalSkill.createUser"),
  "global-skill:copy-to-workspace": request<[skillId: string, workspaceSlug: string], WorkspaceSkillCopyResult>()
    .servedByCore("resource", "globalSkill.copyToWorkspace")
    .as("globalSkill.copyToWorkspace"),
  "global-skill:delete-user": request<[skillId: string, confirmationToken?: string], void>()
    .servedByCore("resource", "globalSkill.deleteUser")
    .as("globalSkill.deleteUser"),
  "global-skill:get-delete-blockers": request<[skillId: string], GlobalSkillDeleteBlockers>()
    .servedByCore("resource", "globalSkill.getDeleteBlockers")
    .as("globalSkill.getDeleteBlockers"),
  "global-skill:set-enabled": request<[workspaceSlug: string, skillId: string, enabled: boolean], void>()
    .servedByCore("resource", "globalSkill.setEnabled")
    .as("globalSkill.setEnabled"),

  "skill-master:list-history": request<[slug: string], MasterSkillSnapshot[]>()
    .servedByCore("resource", "listMasterSkillHistory", { needs: "resources.operations.v1" })
    .as("skillMaster.listHistory"),
  "skill-master:read": request<[slug: string], string>()
    .servedByCore("resource", "readMasterSkillContent", { needs: "resources.operations.v1" })
    .as("skillMaster.read"),
  /** Only an older Core still lets these two happen. */
  "skill-master:save": request<[slug: string, content: string, note?: string], void>()
    .servedByCore("resource", "saveMasterSkill", { needs: "resources.operations.v1" })
    .as("skillMaster.save"),
  "skill-master:rollback": request<[slug: string, snapshotId: string], void>()
    .servedByCore("resource", "rollbackMasterSkill", { needs: "resources.operations.v1" })
    .as("skillMaster.rollback"),

  "agent:get-skills": request<[workspaceSlug: string], WorkspaceSkill[]>()
    .servedByCore("resource", "getAllWorkspaceSkills")
    .as("getWorkspaceSkills"),
  "agent:create-skill": request<
    [workspaceSlug: string, skillSlug: string, name: string, description: string, content: string],
    void
  >()
    .servedByCore("resource", "createWorkspaceSkill")
    .as("createWorkspaceSkill"),
  "agent:promote-skill-to-global": request<
    [workspaceSlug: string, skillSlug: string, targetWorkspaceSlugs: string[], keepWorkspaceCopy: boolean],
    GlobalSkillRecord
  >()
    .servedByCore("resource", "promoteWorkspaceSkillToGlobal")
    .sending(
      (workspaceSlug: string, skillSlug: string, targetWorkspaceSlugs: string[], keepWorkspaceCopy: boolean = true) => [
        workspaceSlug,
        skillSlug,
        targetWorkspaceSlugs,
        keepWorkspaceCopy,
      ],
    )
    .as("promoteWorkspaceSkillToGlobal"),
  "agent:delete-skill": request<[workspaceSlug: string, skillSlug: string], void>()
    .servedByCore("resource", "deleteWorkspaceSkill")
    .as("deleteWorkspaceSkill"),
  "agent:toggle-skill": request<
    [workspaceSlug: string, skillSlug: string, enabled: boolean, sourceSkillId?: string],
    void
  >()
    .servedByCore("resource", "toggleWorkspaceSkill")
    .as("toggleWorkspaceSkill"),
  "agent:get-other-workspace-skills": request<[currentSlug: string], OtherWorkspaceSkills[]>()
    .servedByCore("resource", "getOtherWorkspaceSkills")
    .as("getOtherWorkspaceSkills"),
  "agent:import-skill-from-workspace": request<
    [targetSlug: string, sourceSlug: string, skillSlug: string],
    WorkspaceSkill
  >()
    .servedByCore("resource", "importSkillFromWorkspace")
    .as("importSkillFromWorkspace"),
  /** The person chooses the folder, on their desktop: only a Core gets what lies in it. Null when they chose none. */
  "agent:import-skill-folder": request<[workspaceSlug: string, folder?: DroppedFile[]], WorkspaceSkill[] | null>()
    .servedByCore("resource", "createWorkspaceSkill")
    .as("importSkillFolder"),
  "agent:update-skill-from-source": request<[targetSlug: string, skillSlug: string], WorkspaceSkill>()
    .servedByCore("resource", "updateSkillFromSource")
    .as("updateSkillFromSource"),
  "agent:read-skill-content": request<[workspaceSlug: string, skillSlug: string], string>()
    .servedByCore("resource", "readWorkspaceSkillContent")
    .as("readSkillContent"),
  "agent:write-skill-content": request<[workspaceSlug: string, skillSlug: string, content: string], void>()
    .servedByCore("resource", "writeWorkspaceSkillContent")
    .as("writeSkillContent"),
  "agent:read-skill-card": request<[workspaceSlug: string, skillSlug: string], SkillCard>()
    .servedByCore("resource", "readWorkspaceSkillCard")
    .as("readSkillCard"),
  "agent:write-skill-card": request<[workspaceSlug: string, skillSlug: string, patch: SkillCardPatch], SkillCard>()
    .servedByCore("resource", "writeWorkspaceSkillCard")
    .as("writeSkillCard"),
  "agent:resolve-skill-card-reminder": request<[target: SkillCardTarget, decision: "create" | "dismiss"], void>()
    .servedByCore("resource", "resolveSkillCardReminder")
    .as("resolveSkillCardReminder"),
  "agent:list-skill-files": request<[workspaceSlug: string, skillSlug: string], TextFileTree>()
    .servedByCore("resource", "listSkillFiles")
    .as("listSkillFiles"),
  "agent:read-skill-file": request<[workspaceSlug: string, skillSlug: string, relativePath: string], TextFileContent>()
    .servedByCore("resource", "readSkillFile")
    .as("readSkillFile"),
  "agent:write-skill-file": request<
    [workspaceSlug: string, skillSlug: string, relativePath: string, content: string],
    void
  >()
    .servedByCore("resource", "writeSkillFile")
    .as("writeSkillFile"),
  "agent:create-skill-entry": request<
    [workspaceSlug: string, skillSlug: string, relativePath: string, type: "directory" | "file"],
    void
  >()
    .servedByCore("resource", "createSkillEntry")
    .as("createSkillEntry"),
  "agent:delete-skill-entry": request<[workspaceSlug: string, skillSlug: string, relativePath: string], void>()
    .servedByCore("resource", "deleteSkillEntry")
    .as("deleteSkillEntry"),
  "agent:rename-skill-entry": request<
    [workspaceSlug: string, skillSlug: string, fromRelative: string, toRelative: string],
    void
  >()
    .servedByCore("resource", "renameSkillEntry")
    .as("renameSkillEntry"),
};
