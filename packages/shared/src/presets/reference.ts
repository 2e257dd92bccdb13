import { PRESET_SCOPES, type AgentPreset, type PresetReference, type PresetScope } from "./preset";
import { PresetResolutionError } from "./resolution-error";

const MAXIMUM_VERSION_LENGTH = 512;

/** Two references with the same identity name the same preset, whatever version they pin. */
export function presetIdentity({ presetScope, workspaceSlug = "", presetId }: PresetReference): string {
  return `${presetScope}:${workspaceSlug}:${presetId}`;
}

export const presetScopeOf = ({ scope, isBuiltin }: AgentPreset): PresetScope =>
  scope ?? (isBuiltin ? "builtin-meta" : "workspace");

/** The built-in presets come with the program, so a reference to one never pins its version. */
export function presetReferenceTo(preset: AgentPreset, workspaceSlug?: string): PresetReference {
  const presetScope = presetScopeOf(preset);
  const slug = presetScope === "workspace" && (preset.workspaceSlug ?? workspaceSlug);
  const presetVersion = presetScope !== "builtin-meta" && preset.version;
  return {
    presetId: preset.id,
    presetScope,
    ...(slug && { workspaceSlug: slug }),
    ...(presetVersion && { presetVersion }),
  };
}

/**
 * A checked copy. In the context of a workspace a workspace reference means the preset of that workspace, whichever
 * workspace it was written in.
 */
export function validatePresetReference(
  reference: PresetReference | null | undefined,
  workspaceSlug?: string,
): PresetReference {
  const presetId: unknown = reference?.presetId;
  if (!reference || typeof presetId !== "string" || presetId.trim() === "") {
    throw new PresetResolutionError("PRESET_UNKNOWN_REFERENCE", "预设引用缺少有效 presetId");
  }
  const { presetScope, presetVersion } = reference;
  if (presetVersion !== undefined && !isVersion(presetVersion)) {
    throw new PresetResolutionError("PRESET_UNKNOWN_REFERENCE", "预设引用版本无效");
  }
  if (!PRESET_SCOPES.includes(presetScope)) {
    throw new PresetResolutionError("PRESET_UNKNOWN_REFERENCE", `未知预设作用域: ${presetScope}`);
  }
  const checked = { ...reference, presetId: presetId.trim() };
  if (presetScope === "workspace") {
    const slug = workspaceSlug || reference.workspaceSlug;
    if (!slug) {
      throw new PresetResolutionError("PRESET_WORKSPACE_REQUIRED", "工作区预设引用必须提供 workspaceSlug");
    }
    return { ...checked, workspaceSlug: slug };
  }
  if (reference.workspaceSlug) {
    throw new PresetResolutionError(
      "PRESET_SCOPE_MISMATCH",
      "全局预设引用不得携带 workspaceSlug，请删除该字段或改用 workspace 作用域",
    );
  }
  return checked;
}

function isVersion(value: unknown): boolean {
  return typeof value === "string" && value.trim() !== "" && value.length <= MAXIMUM_VERSION_LENGTH;
}
