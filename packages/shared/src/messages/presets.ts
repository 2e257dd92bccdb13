import { request } from "./row";
import type { AgentSessionRecord } from "./types/agent-session";
import type { Automation } from "./types/automation";
import type {
  AgentPreset,
  PresetAuditEvent,
  PresetCreateInput,
  PresetImportResult,
  PresetReference,
  PresetReferenceReport,
  PresetScopeRebindResult,
  PresetUpdate,
  WorkspacePresetGroup,
} from "./types/preset";

/** Presets: ways of working that the user gives agents. */
export const presetMessages = {
  "agent:list-presets": request<[workspaceSlug: string, includeInactiveGlobal?: boolean], AgentPreset[]>()
    .servedByCore("resource", "listAgentPresets")
    .as("composer.agent.listPresets")
    .as("listAgentPresets"),
  /** The files of a workspace's presets that nobody can read. */
  "agent:list-damaged-presets": request<[workspaceSlug: string], string[]>()
    .servedByCore("resource", "listAgentPresets")
    .as("listDamagedPresets"),
  "agent:get-preset-reference-report": request<[reference: PresetReference], PresetReferenceReport>()
    .servedByCore("resource", "getPresetReferenceReport")
    .as("getPresetReferenceReport"),
  "agent:delete-global-preset": request<[reference: PresetReference]>()
    .servedByCore("resource", "deleteGlobalAgentPreset", { needs: "resources.operations.v1" })
    .as("deleteGlobalAgentPreset"),
  "agent:copy-preset-to-workspace": request<
    [reference: PresetReference, workspaceSlug: string, name?: string],
    AgentPreset
  >()
    .servedByCore("resource", "copyPresetToWorkspace")
    .as("copyPresetToWorkspace"),
  "agent:list-global-presets": request<[], AgentPreset[]>()
    .servedByCore("resource", "listGlobalAgentPresets")
    .as("listGlobalAgentPresets"),
  "agent:create-global-preset": request<[input: PresetCreateInput], AgentPreset>()
    .servedByCore("resource", "createGlobalAgentPreset", { needs: "resources.operations.v1" })
    .as("createGlobalAgentPreset"),
  "agent:promote-workspace-preset-to-global": request<
    [workspaceSlug: string, presetId: string, targetWorkspaceSlugs: string[], keepWorkspaceCopy: boolean],
    AgentPreset
  >()
    .servedByCore("resource", "promoteWorkspacePresetToGlobal")
    .sending(
      (workspaceSlug: string, presetId: string, targetWorkspaceSlugs: string[], keepWorkspaceCopy: boolean = true) => [
        workspaceSlug,
        presetId,
        targetWorkspaceSlugs,
        keepWorkspaceCopy,
      ],
    )
    .as("promoteWorkspacePresetToGlobal"),
  "agent:update-global-preset": request<[presetId: string, updates: PresetUpdate], AgentPreset>()
    .servedByCore("resource", "updateGlobalAgentPreset", { needs: "resources.operations.v1" })
    .as("updateGlobalAgentPreset"),
  "agent:set-default-preset-reference": request<[workspaceSlug: string, reference: PresetReference], PresetReference>()
    .servedByCore("resource", "setDefaultPresetReference")
    .as("setDefaultAgentPresetReference"),
  /** An empty id: the workspace has none. */
  "agent:set-default-preset": request<[workspaceSlug: string, presetId: string], string>()
    .servedByCore("resource", "setDefaultPresetId")
    .as("setDefaultAgentPreset"),
  "agent:enable-global-preset-in-workspace": request<[workspaceSlug: string, reference: PresetReference]>()
    .servedByCore("resource", "enableGlobalPresetInWorkspace")
    .as("enableGlobalPresetInWorkspace"),
  "agent:disable-global-preset-in-workspace": request<[workspaceSlug: string, reference: PresetReference]>()
    .servedByCore("resource", "disableGlobalPresetInWorkspace")
    .as("disableGlobalPresetInWorkspace"),
  "agent:rebind-and-disable-global-preset-scope": request<
    [workspaceSlug: string, source: PresetReference, replacement?: PresetReference],
    PresetScopeRebindResult
  >()
    .servedByCore("resource", "rebindAndDisableGlobalPresetScope", { needs: "resources.operations.v1" })
    .as("rebindAndDisableGlobalPresetScope"),
  "agent:set-workspace-preset-enabled": request<[workspaceSlug: string, presetId: string, enabled: boolean]>()
    .servedByCore("resource", "setWorkspacePresetEnabled")
    .as("setWorkspacePresetEnabled"),
  "agent:rebind-session-preset-reference": request<
    [sessionId: string, reference: PresetReference, expectedRevision?: number],
    AgentSessionRecord
  >()
    .servedByCore("session")
    .as("composer.agent.rebindPreset")
    .as("rebindAgentSessionPresetReference"),
  "agent:rebind-automation-preset-reference": request<
    [automationId: string, reference: PresetReference | null],
    Automation
  >()
    .servedByCore("session")
    .as("rebindAutomationPresetReference"),
  "agent:get-default-preset": request<[workspaceSlug?: string], string>()
    .servedByCore("resource", "getDefaultPresetId")
    .as("getDefaultAgentPreset"),
  "agent:create-preset": request<[workspaceSlug: string, input: PresetCreateInput], AgentPreset>()
    .servedByCore("resource", "createAgentPreset")
    .as("createAgentPreset"),
  "agent:copy-preset": request<[workspaceSlug: string, fromId: string, name?: string], AgentPreset>()
    .servedByCore("resource", "copyAgentPreset")
    .as("copyAgentPreset"),
  "agent:update-preset": request<[workspaceSlug: string, presetId: string, updates: PresetUpdate], AgentPreset>()
    .servedByCore("resource", "updateAgentPreset")
    .as("updateAgentPreset"),
  "agent:delete-preset": request<[workspaceSlug: string, presetId: string]>()
    .servedByCore("resource", "deleteAgentPreset")
    .as("deleteAgentPreset"),
  "agent:get-other-workspace-presets": request<[currentSlug: string], WorkspacePresetGroup[]>()
    .servedByCore("resource", "getOtherWorkspacePresets")
    .as("getOtherWorkspacePresets"),
  "agent:import-preset-from-workspace": request<
    [targetSlug: string, sourceSlug: string, presetId: string],
    AgentPreset
  >()
    .servedByCore("resource", "importPresetFromWorkspace")
    .as("importPresetFromWorkspace"),
  /** Answers where the file lies, or null when the person has chosen no place. It is always one of this desktop. */
  "agent:export-presets": request<[workspaceSlug: string, presetIds: string[]], string | null>()
    .servedByCore("resource", "listAgentPresets")
    .as("exportAgentPresets"),
  /** What agents have changed, or asked for. The latest first. */
  "agent:list-preset-audit": request<[], PresetAuditEvent[]>().servedByCore("session").as("listPresetAuditEvents"),
  "agent:import-presets": request<[workspaceSlug: string], PresetImportResult | null>()
    .servedByCore("resource", "createAgentPreset")
    .as("importAgentPresets"),
};
