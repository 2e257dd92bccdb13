import { request } from "./row";

export const presetMessages = {
  "agent:list-presets": request<[workspaceSlug: string, includeInactiveGlobal?: boolean]>()
    .scoped("composer.agent.listPresets")
    .scoped("listAgentPresets"),
  "agent:get-preset-reference-report": request<[reference: unknown]>().scoped("getPresetReferenceReport"),
  "agent:delete-global-preset": request<[reference: unknown]>().scoped("deleteGlobalAgentPreset"),
  "agent:copy-preset-to-workspace":
    request<[reference: unknown, workspaceSlug: string, name?: string]>().scoped("copyPresetToWorkspace"),
  "agent:list-global-presets": request().scoped("listGlobalAgentPresets"),
  "agent:create-global-preset": request<[input: unknown]>().scoped("createGlobalAgentPreset"),
  "agent:promote-workspace-preset-to-global": request<
    [workspaceSlug: string, presetId: string, targetWorkspaceSlugs: string[], keepWorkspaceCopy: boolean]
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
  "agent:update-global-preset": request<[presetId: string, updates: unknown]>().scoped("updateGlobalAgentPreset"),
  "agent:set-default-preset-reference": request<[workspaceSlug: string, reference: unknown]>().scoped(
    "setDefaultAgentPresetReference",
  ),
  "agent:enable-global-preset-in-workspace": request<[workspaceSlug: string, reference: unknown]>().scoped(
    "enableGlobalPresetInWorkspace",
  ),
  "agent:disable-global-preset-in-workspace": request<[workspaceSlug: string, reference: unknown]>().scoped(
    "disableGlobalPresetInWorkspace",
  ),
  "agent:rebind-and-disable-global-preset-scope": request<
    [workspaceSlug: string, source: unknown, replacement: unknown]
  >().scoped("rebindAndDisableGlobalPresetScope"),
  "agent:set-workspace-preset-enabled":
    request<[workspaceSlug: string, presetId: string, enabled: boolean]>().scoped("setWorkspacePresetEnabled"),
  "agent:rebind-session-preset-reference": request<[sessionId: string, reference: unknown, expectedRevision?: number]>()
    .as("composer.agent.rebindPreset")
    .as("rebindAgentSessionPresetReference"),
  "agent:rebind-automation-preset-reference": request<[automationId: string, reference: unknown]>().as(
    "rebindAutomationPresetReference",
  ),
  "agent:get-default-preset": request<[workspaceSlug?: string]>().scoped("getDefaultAgentPreset"),
  "agent:update-session-preset":
    request<[sessionId: string, presetId: string, expectedRevision?: number]>().as("updateAgentSessionPreset"),
  "agent:set-default-preset": request<[workspaceSlug: string, presetId: string]>().scoped("setDefaultAgentPreset"),
  "agent:create-preset": request<[workspaceSlug: string, input: unknown]>().scoped("createAgentPreset"),
  "agent:copy-preset": request<[workspaceSlug: string, fromId: string, name?: string]>().scoped("copyAgentPreset"),
  "agent:update-preset":
    request<[workspaceSlug: string, presetId: string, updates: unknown]>().scoped("updateAgentPreset"),
  "agent:delete-preset": request<[workspaceSlug: string, presetId: string]>().scoped("deleteAgentPreset"),
  "agent:get-other-workspace-presets": request<[currentSlug: string]>().scoped("getOtherWorkspacePresets"),
  "agent:import-preset-from-workspace":
    request<[targetSlug: string, sourceSlug: string, presetId: string]>().scoped("importPresetFromWorkspace"),
  "agent:export-presets": request<[workspaceSlug: string, presetIds: string[]]>().scoped("exportAgentPresets"),
  "agent:import-presets": request<[workspaceSlug: string]>().scoped("importAgentPresets"),
};
