/** Which presets a workspace has, and which of them is its default. */
import { isRecord } from "@riziro/shared";
import { BUILTIN_AGENT_PRESETS, type AgentPreset, type GlobalPresets } from "@riziro/shared/presets";
import { isBuiltinId } from "./stored-preset";
import type { WorkspacePresetConfig } from "./workspace-files";

/** Built-in ones, global ones, its own: a bare id means the first that has it. Switched-off ones are among them. */
export function allPresets(
  slug: string | undefined,
  global: GlobalPresets,
  config: WorkspacePresetConfig,
): AgentPreset[] {
  // The order decides what a bare id finds, since callers take the first match. A global preset
  // with a built-in id is dropped, so it cannot show up beside the built-in one.
  const presets = [...BUILTIN_AGENT_PRESETS, ...global.presets.filter(({ id }) => !isBuiltinId(id)), ...config.presets];
  if (!slug) return presets;
  // A global preset without an entry in `workspaceScopes` is limited by the disabled list alone,
  // while an empty entry offers it nowhere. With an entry of ["a"] it is off in "b", even if "b"
  // has not disabled it.
  const isEnabled = ({ id, scope }: AgentPreset) => {
    if (scope === "workspace") return !config.disabledWorkspacePresetIds.includes(id);
    const isLimited = scope === "user-global" && Object.hasOwn(global.workspaceScopes, id);
    return !config.disabledGlobalPresetIds.includes(id) && (!isLimited || global.workspaceScopes[id]!.includes(slug));
  };
  return presets.map((preset) => ({ ...preset, enabledInWorkspace: isEnabled(preset) }));
}

/**
 * A missing mark counts as usable, because presets listed without a workspace get none here.
 */
export const isUsable = ({ enabledInWorkspace }: AgentPreset) => enabledInWorkspace !== false;

/**
 * A default that is switched off or gone yields to the bare id, then to the first usable preset.
 * Undefined means that the default was cleared explicitly or nothing is usable.
 */
export function defaultPreset(presets: readonly AgentPreset[], config: WorkspacePresetConfig): AgentPreset | undefined {
  if (config.defaultPresetExplicitlyCleared) return undefined;
  const usable = presets.filter(isUsable);
  const { presetId, presetScope, workspaceSlug } = isRecord(config.defaultPresetReference)
    ? config.defaultPresetReference
    : ({} as Record<string, unknown>);
  const isReferenced = (preset: AgentPreset) =>
    typeof presetId === "string" &&
    preset.id === presetId.trim() &&
    preset.scope === presetScope &&
    (preset.scope !== "workspace" || !workspaceSlug || workspaceSlug === preset.workspaceSlug);
  return usable.find(isReferenced) ?? usable.find(({ id }) => id === config.defaultPresetId) ?? usable[0];
}
