/** What the editor holds of a preset, and what of it has to be sent. */
import type { PresetUpdate } from "@riziro/shared/messages";
import {
  mergePresetWithBase,
  presetIdentity,
  presetReferenceTo,
  presetScopeOf,
  type AgentPreset,
  type PresetReference,
  type PresetScope,
} from "@riziro/shared/presets";

/**
 * The preset in the shape the input fields need. In the text fields an empty string means no
 * choice, and changesBetween turns it into null for the host.
 */
export interface PresetFormValues {
  name: string;
  description: string;
  /**
   * All sections as one text. Once edited it is sent as a single section, so the former division
   * is not restored.
   */
  promptText: string;
  channelId: string;
  modelId: string;
  effort: string;
  permissionMode: string;
  /** Null allows all of them, also those that come later; an empty list allows none. */
  skillSlugs: readonly string[] | null;
  mcpServerNames: readonly string[] | null;
  /** Empty inherits. */
  allowSubagents: "" | "yes" | "no";
  /**
   * These three lists hold what the preset itself names, not what its bases add.
   */
  suppressPromptSections: readonly string[];
  disabledToolGroups: readonly string[];
  disabledTools: readonly string[];
  /** Identity of the base; empty for a preset without one. */
  baseKey: string;
}

/**
 * A full reference wins over the bare id, and a bare id is read as that of a built-in preset:
 * "code" becomes code in "builtin-meta".
 */
const baseOf = ({ basePresetReference, basePresetId }: Partial<AgentPreset>): PresetReference | undefined =>
  basePresetReference ?? (basePresetId ? { presetId: basePresetId, presetScope: "builtin-meta" } : undefined);

/**
 * Uses ?? for the allow-lists, so that an empty list, which allows nothing, does not turn into
 * null, which allows everything. An empty object gives the blank form of a new preset.
 */
export function toPresetFormValues(preset: Partial<AgentPreset>): PresetFormValues {
  const base = baseOf(preset);
  const { allowSubagents } = preset;
  return {
    name: preset.name ?? "",
    description: preset.description ?? "",
    promptText: (preset.promptSections ?? []).join("\n\n"),
    channelId: preset.channelId ?? "",
    modelId: preset.modelId ?? "",
    effort: preset.effort ?? "",
    permissionMode: preset.permissionMode ?? "",
    skillSlugs: preset.skillSlugs ?? null,
    mcpServerNames: preset.mcpServerNames ?? null,
    allowSubagents: allowSubagents === undefined ? "" : allowSubagents ? "yes" : "no",
    suppressPromptSections: preset.suppressPromptSections ?? [],
    disabledToolGroups: preset.disabledToolGroups ?? [],
    disabledTools: preset.disabledTools ?? [],
    baseKey: base ? presetIdentity(base) : "",
  };
}

/** Only what the person has changed, so that nothing is taken back that was changed elsewhere meanwhile. */
export function changesBetween(
  before: PresetFormValues,
  after: PresetFormValues,
  bases: readonly PresetBaseOption[],
): PresetUpdate {
  // The three taken out have another name or shape at the host and are converted one by one below.
  // The rest go over under their own names.
  const { promptText, allowSubagents, baseKey, ...plain } = after;
  // Compared as JSON, because an edited list is a new array even with equal entries. Order counts:
  // ["a","b"] and ["b","a"] differ.
  const isChanged = (name: string) =>
    JSON.stringify(before[name as keyof PresetFormValues]) !== JSON.stringify(after[name as keyof PresetFormValues]);
  // Null says that a field is to be cleared, while a missing one is left as it is. An effort going
  // from "high" to "" is sent as effort: null.
  const changes: Record<string, unknown> = Object.fromEntries(
    Object.entries(plain).flatMap(([name, value]) => (isChanged(name) ? [[name, value === "" ? null : value]] : [])),
  );
  if (isChanged("promptText")) changes.promptSections = promptText.trim() ? [promptText.trim()] : null;
  // Three states: "" becomes null and inherits again, "yes" becomes true and "no" becomes false.
  if (isChanged("allowSubagents")) changes.allowSubagents = allowSubagents === "" ? null : allowSubagents === "yes";
  const base = bases.find(({ key }) => key === baseKey)?.reference;
  // The empty option has no reference, so choosing it clears the base through basePresetId.
  if (isChanged("baseKey")) Object.assign(changes, base ? { basePresetReference: base } : { basePresetId: null });
  return changes as PresetUpdate;
}

export interface PresetBaseOption {
  /** Empty for the choice without a base. */
  key: string;
  label: string;
  /**
   * What is sent when this option is chosen; missing for the one without a base.
   */
  reference?: PresetReference;
}

export const scopeWords: Record<PresetScope, string> = {
  "builtin-meta": "内置",
  "user-global": "全局",
  workspace: "本工作区",
};

/**
 * Keeps the order of the presets given, after the choice of no base. Of presets with the same
 * identity the first is offered.
 */
export function buildPresetBaseOptions(
  presets: readonly AgentPreset[],
  workspaceSlug: string | undefined,
  excludeWorkspacePresets: boolean,
  editedPreset: AgentPreset | undefined,
): PresetBaseOption[] {
  const options: PresetBaseOption[] = [{ key: "", label: "独立预设（不继承其他预设）" }];
  const editedKey = editedPreset && presetIdentity(presetReferenceTo(editedPreset, workspaceSlug));
  for (const preset of presets) {
    // Only an explicit false excludes a preset; one that says nothing about being enabled is
    // offered.
    if (preset.migrationStatus === "invalid-base" || preset.enabledInWorkspace === false) continue;
    // The version is taken off, so a base chosen here is referred to without one.
    const { presetVersion: _, ...reference } = presetReferenceTo(preset, workspaceSlug);
    const scope = presetScopeOf(preset);
    // A reference to a workspace preset needs its workspace, so one without a slug cannot be
    // offered.
    if (scope === "workspace" && (excludeWorkspacePresets || !reference.workspaceSlug)) continue;
    const key = presetIdentity(reference);
    // Leaves out the edited preset, which would otherwise be able to inherit from itself, and what
    // is already listed.
    if (key === editedKey || options.some((option) => option.key === key)) continue;
    options.push({ key, label: `${preset.name}（${scopeWords[scope]}）`, reference });
  }
  return options;
}

/** What a preset takes over that is built on this one. */
export function inheritedFrom(
  baseKey: string,
  presets: readonly AgentPreset[],
  workspaceSlug: string | undefined,
): Partial<AgentPreset> {
  const keyOf = (preset: AgentPreset) => presetIdentity(presetReferenceTo(preset, workspaceSlug));
  const base = presets.find((preset) => keyOf(preset) === baseKey);
  // Ends the search for an empty key, a base that is gone, or a circle. With A on B and B on A,
  // both have been taken from the list when A is sought again, and the answer is empty.
  if (!base) return {};
  const below = baseOf(base);
  // Each base is looked for among the other presets, so that a circle ends.
  const others = presets.filter((preset) => preset !== base);
  const inherited = below ? inheritedFrom(presetIdentity(below), others, workspaceSlug) : {};
  // Merged from the farthest base upwards, so that a nearer one overrides it: effort "low" below
  // "max" gives "max".
  return mergePresetWithBase(inherited as AgentPreset, base);
}
