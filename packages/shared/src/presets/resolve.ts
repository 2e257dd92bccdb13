import { BUILTIN_AGENT_PRESETS } from "./builtin-presets";
import { freezePreset, mergePresetWithBase } from "./merge";
import type { AgentPreset, PresetReference } from "./preset";
import { presetIdentity, validatePresetReference } from "./reference";
import { PresetResolutionError } from "./resolution-error";

/** The stored presets, as the caller has them. */
export interface PresetStoreView {
  readGlobal(): GlobalPresets;
  readWorkspace(slug: string): WorkspacePresets;
}

export interface GlobalPresets {
  presets: readonly AgentPreset[];
  /** The workspaces that a global preset is limited to, by its id. A preset without an entry serves all of them. */
  workspaceScopes: Readonly<Record<string, readonly string[]>>;
}

export interface WorkspacePresets {
  presets: readonly AgentPreset[];
  /** Built-in presets can be switched off in a workspace, too. */
  disabledGlobalPresetIds: readonly string[];
  disabledWorkspacePresetIds: readonly string[];
}

/** The preset as it works: merged over all of its bases, and read-only. */
export function resolvePresetReference(
  reference: PresetReference,
  workspaceSlug: string | undefined,
  store: PresetStoreView,
): Readonly<AgentPreset> {
  refuseSwitchedOff(validatePresetReference(reference, workspaceSlug), workspaceSlug, store);
  return freezePreset(resolveChain(reference, workspaceSlug, store, []));
}

/** Only the preset that somebody chose must be in force; its bases work on behind it. */
function refuseSwitchedOff(reference: PresetReference, workspaceSlug: string | undefined, store: PresetStoreView) {
  const { presetId, presetScope } = reference;
  const slug = reference.workspaceSlug ?? workspaceSlug;
  if (!slug) return;
  if (presetScope === "user-global") {
    const { workspaceScopes } = store.readGlobal();
    if (Object.hasOwn(workspaceScopes, presetId) && !workspaceScopes[presetId]?.includes(slug)) {
      throw new PresetResolutionError("PRESET_UNKNOWN_REFERENCE", `全局预设已解除当前工作区生效范围: ${presetId}`);
    }
  }
  const { disabledGlobalPresetIds, disabledWorkspacePresetIds } = store.readWorkspace(slug);
  const disabled = presetScope === "workspace" ? disabledWorkspacePresetIds : disabledGlobalPresetIds;
  if (disabled.includes(presetId)) {
    throw new PresetResolutionError("PRESET_NOT_FOUND", `预设不存在或已在当前工作区禁用: ${presetId}`);
  }
}

function resolveChain(
  given: PresetReference,
  workspaceSlug: string | undefined,
  store: PresetStoreView,
  visited: readonly string[],
  /** The name of the one that is built on it. */
  derived?: string,
): AgentPreset {
  const reference = validatePresetReference(given, workspaceSlug);
  const identity = presetIdentity(reference);
  if (visited.includes(identity)) {
    throw new PresetResolutionError("PRESET_INVALID_BASE", `检测到预设继承循环: ${identity}`, identity);
  }
  const preset = findUsable(reference, store, derived);
  const base = baseOf(preset);
  if (!base) return preset;
  const bases = resolveChain(base, reference.workspaceSlug, store, [...visited, identity], preset.name);
  return mergePresetWithBase(bases, preset);
}

function findUsable(reference: PresetReference, store: PresetStoreView, derived: string | undefined): AgentPreset {
  const { presetId, presetScope, presetVersion } = reference;
  const preset = presetsIn(reference, store).find(({ id }) => id === presetId);
  if (!preset) {
    const remedy = derived ? `。「${derived}」继承自它，请让「${derived}」改为继承别的预设` : "";
    throw new PresetResolutionError("PRESET_NOT_FOUND", `预设不存在: ${presetScope}/${presetId}${remedy}`);
  }
  if (preset.migrationStatus === "invalid-base") {
    throw new PresetResolutionError(
      "PRESET_INVALID_BASE",
      preset.migrationReason || `预设基座无效: ${presetId}`,
      presetId,
    );
  }
  // The built-in presets come with the program: an older reference to them means the current content.
  if (presetScope !== "builtin-meta" && presetVersion && presetVersion !== preset.version) {
    throw new PresetResolutionError("PRESET_CONCURRENT_UPDATE", `预设版本已变化: ${presetId}`);
  }
  return preset;
}

function presetsIn({ presetScope, workspaceSlug }: PresetReference, store: PresetStoreView): readonly AgentPreset[] {
  if (presetScope === "builtin-meta") return BUILTIN_AGENT_PRESETS;
  return presetScope === "workspace" ? store.readWorkspace(workspaceSlug!).presets : store.readGlobal().presets;
}

function baseOf({ basePresetReference, basePresetId }: AgentPreset): PresetReference | undefined {
  if (basePresetReference) return basePresetReference;
  return basePresetId ? { presetId: basePresetId, presetScope: "builtin-meta" } : undefined;
}
