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
    .scoped("composer.agent.listPresets")
    .scoped("listAgentPresets"),
  "agent:get-preset-reference-report": request<[reference: PresetReference], PresetReferenceReport>().scoped(
    "getPresetReferenceReport",
  ),
  "agent:delete-global-preset": request<[reference: PresetReference]>().scoped("deleteGlobalAgentPreset"),
  "agent:copy-preset-to-workspace": request<
    [reference: PresetReference, workspaceSlug: string, name?: string],
    AgentPreset
  >().scoped("copyPresetToWorkspace"),
  "agent:list-global-presets": request<[], AgentPreset[]>().scoped("listGlobalAgentPresets"),
  "agent:create-global-preset": request<[input: PresetCreateInput], AgentPreset>().scoped("createGlobalAgentPreset"),
  "agent:promote-workspace-preset-to-global": request<
    [workspaceSlug: string, presetId: string, targetWorkspaceSlugs: string[], keepWorkspaceCopy: boolean],
    AgentPreset
  >()
    .sending(
      (workspaceSlug: string, presetId: string, targetWorkspaceSlugs: string[], keepWorkspaceCopy: boolean = true) => [
        workspaceSlug,
        presetId,
        targetWorkspaceSlugs,
        keepWorkspaceCopy,
      ],
    )
    .scoped("promoteWorkspacePresetToGlobal"),
  "agent:update-global-preset": request<[presetId: string, updates: PresetUpdate], AgentPreset>().scoped(
    "updateGlobalAgentPreset",
  ),
  "agent:set-default-preset-reference": request<
    [workspaceSlug: string, reference: PresetReference],
    PresetReference
  >().scoped("setDefaultAgentPresetReference"),
  "agent:enable-global-preset-in-workspace": request<[workspaceSlug: string, reference: PresetReference]>().scoped(
    "enableGlobalPresetInWorkspace",
  ),
  "agent:disable-global-preset-in-workspace": request<[workspaceSlug: string, reference: PresetReference]>().scoped(
    "disableGlobalPresetInWorkspace",
  ),
  "agent:rebind-and-disable-global-preset-scope": request<
    [workspaceSlug: string, source: PresetReference, replacement?: PresetReference],
    PresetScopeRebindResult
  >().scoped("rebindAndDisableGlobalPresetScope"),
  "agent:set-workspace-preset-enabled":
    request<[workspaceSlug: string, presetId: string, enabled: boolean]>().scoped("setWorkspacePresetEnabled"),
  "agent:rebind-session-preset-reference": request<
    [sessionId: string, reference: PresetReference, expectedRevision?: number],
    AgentSessionRecord
  >()
    .as("composer.agent.rebindPreset")
    .as("rebindAgentSessionPresetReference"),
  "agent:rebind-automation-preset-reference": request<
    [automationId: string, reference: PresetReference | null],
    Automation
  >().as("rebindAutomationPresetReference"),
  "agent:get-default-preset": request<[workspaceSlug?: string], string>().scoped("getDefaultAgentPreset"),
  "agent:update-session-preset": request<
    [sessionId: string, presetId: string, expectedRevision?: number],
    AgentSessionRecord
  >().as("updateAgentSessionPreset"),
  "agent:set-default-preset": request<[workspaceSlug: string, presetId: string], string>().scoped(
    "setDefaultAgentPreset",
  ),
  "agent:create-preset": request<[workspaceSlug: string, input: PresetCreateInput], AgentPreset>().scoped(
    "createAgentPreset",
  ),
  "agent:copy-preset": request<[workspaceSlug: string, fromId: string, name?: string], AgentPreset>().scoped(
    "copyAgentPreset",
  ),
  "agent:update-preset": request<
    [workspaceSlug: string, presetId: string, updates: PresetUpdate],
    AgentPreset
  >().scoped("updateAgentPreset"),
  "agent:delete-preset": request<[workspaceSlug: string, presetId: string]>().scoped("deleteAgentPreset"),
  "agent:get-other-workspace-presets": request<[currentSlug: string], WorkspacePresetGroup[]>().scoped(
    "getOtherWorkspacePresets",
  ),
  "agent:import-preset-from-workspace": request<
    [targetSlug: string, sourceSlug: string, presetId: string],
    AgentPreset
  >().scoped("importPresetFromWorkspace"),
  /** Answers where the file lies, or null when the person has chosen no place. */
  "agent:export-presets": request<[workspaceSlug: string, presetIds: string[]], string | null>().scoped(
    "exportAgentPresets",
  ),
  /** What agents have changed, or asked for. The latest first. */
  "agent:list-preset-audit": request<[], PresetAuditEvent[]>().as("listPresetAuditEvents"),
  "agent:import-presets": request<[workspaceSlug: string], PresetImportResult | null>().scoped("importAgentPresets"),
};
