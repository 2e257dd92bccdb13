/*
 * Holds the pure rules behind the list of presets: whether one is on, how it is keyed, how a list
 * is searched and split by scope, which preset clashes with it, and which short marks describe it.
 * Nothing here keeps state or changes the presets passed in.
 */
import { PERMISSION_MODE_LABELS } from "@riziro/shared/permissions";
import {
  presetIdentity,
  presetReferenceTo,
  presetScopeOf,
  type AgentPreset,
  type PresetScope,
} from "@riziro/shared/presets";
import { BASE_TOOLS } from "@riziro/shared/product-tools";
import { EFFORT_LEVEL_LABELS } from "@riziro/shared/reasoning";
import { hasAllWords } from "../../ui/option";

/** In the workspace's list a preset is off only when that was said; one that all workspaces share must be in force. */
export const isOn = (preset: AgentPreset): boolean =>
  presetScopeOf(preset) === "workspace" ? preset.enabledInWorkspace !== false : preset.enabledInWorkspace === true;

export const keyOf = (preset: AgentPreset, workspaceSlug?: string): string =>
  presetIdentity(presetReferenceTo(preset, workspaceSlug));

/**
 * The order here is the order of the sections on screen.
 */
const sections: readonly [PresetScope, string][] = [
  ["workspace", "本工作区"],
  ["user-global", "全局"],
  ["builtin-meta", "内置"],
];

export function sectionsOf(presets: readonly AgentPreset[], search: string) {
  // `filter` has already made a new array, so sorting in place doesn't disturb the caller's list.
  // The oldest come first, and a preset without `createdAt` counts as 0 and so precedes the dated
  // ones.
  const found = presets
    .filter(({ name, description }) => hasAllWords([name, description].join("\n\n"), search))
    .sort((one, other) => (one.createdAt ?? 0) - (other.createdAt ?? 0));
  // Sections left empty are dropped, so a search without a match returns an empty array.
  return sections
    .map(([scope, title]) => ({ scope, title, presets: found.filter((preset) => presetScopeOf(preset) === scope) }))
    .filter((section) => section.presets.length > 0);
}

/** Another one of the same name, from another place, that is on as well. */
export const rivalOf = (presets: readonly AgentPreset[], preset: AgentPreset): AgentPreset | undefined =>
  presets.find(
    (other) =>
      other.name === preset.name &&
      other.id !== preset.id &&
      presetScopeOf(other) !== presetScopeOf(preset) &&
      other.enabledInWorkspace !== false,
  );

/** What sets the preset apart, in a few words each. */
export function marksOf(preset: AgentPreset, presets: readonly AgentPreset[]): string[] {
  const { basePresetReference, basePresetId, disabledTools = [], disabledToolGroups = [] } = preset;
  // The full reference wins when both forms are present.
  const baseId = basePresetReference?.presetId ?? basePresetId;
  const withoutBase = BASE_TOOLS.filter(({ name }) => disabledTools.includes(name));
  // `disabledTools` mixes base tools with single group tools. With three entries, one of them a
  // base tool, that one gets its own mark by label and the other two are summed up as a count of
  // 2.
  const offCount = disabledTools.length - withoutBase.length;
  // For skills and MCP servers a missing list and an empty one differ: missing adds no mark, empty
  // says that none are used. Conditions that don't hold leave undefined, false or "" behind, which
  // the final filter removes.
  return [
    baseId && `基于 ${presets.find(({ id }) => id === baseId)?.name ?? "已不存在的预设"}`,
    preset.permissionMode && `权限·${PERMISSION_MODE_LABELS[preset.permissionMode]}`,
    preset.effort && `强度·${EFFORT_LEVEL_LABELS[preset.effort]}`,
    preset.modelId && `模型·${preset.modelId}`,
    ...withoutBase.map(({ label }) => `不能${label}`),
    disabledToolGroups.length > 0 && `停用 ${disabledToolGroups.length} 组工具`,
    offCount > 0 && `停用 ${offCount} 个工具`,
    preset.skillSlugs && (preset.skillSlugs.length > 0 ? `Skill ${preset.skillSlugs.length} 个` : "不用 Skill"),
    preset.mcpServerNames && (preset.mcpServerNames.length > 0 ? `MCP ${preset.mcpServerNames.length} 个` : "不用 MCP"),
    preset.allowSubagents === false && "不委派",
  ].filter((mark) => typeof mark === "string" && mark !== "") as string[];
}
