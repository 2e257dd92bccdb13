/*
 * Lays a derived preset over its base, cuts a preset down to the fields a person edits, and makes
 * the frozen copy that a policy holds. The three work apart from one another but share two list
 * helpers: `union` joins what is switched off, and `filled` turns an empty list into undefined
 * before `withoutAbsent` sees it.
 */
import { withoutAbsent } from "../fields";
import type { AgentPreset } from "./preset";

/** A derived preset adds to what its base says and switches off, and has the last word on everything else. */
export function mergePresetWithBase(base: AgentPreset, derived: AgentPreset): AgentPreset {
  // `||` lets an empty string fall back to the base, while `??` keeps an empty list or `false`: an
  // effort of "" over "high" gives "high", but `skillSlugs: []` over ["pdf"] stays []. The address
  // follows whichever preset supplied the channel, so a derived channel is never paired with the
  // base's address.
  return withoutAbsent({
    ...derived,
    promptSections: filled([...(base.promptSections ?? []), ...(derived.promptSections ?? [])]),
    suppressPromptSections: filled(union(base.suppressPromptSections, derived.suppressPromptSections)),
    disabledToolGroups: filled(union(base.disabledToolGroups, derived.disabledToolGroups)),
    disabledTools: filled(union(base.disabledTools, derived.disabledTools)),
    effort: derived.effort || base.effort,
    permissionMode: derived.permissionMode || base.permissionMode,
    channelId: derived.channelId || base.channelId,
    channelAddress: derived.channelId ? derived.channelAddress : base.channelAddress,
    modelId: derived.modelId || base.modelId,
    skillSlugs: derived.skillSlugs ?? base.skillSlugs,
    mcpServerNames: derived.mcpServerNames ?? base.mcpServerNames,
    allowSubagents: derived.allowSubagents ?? base.allowSubagents,
  });
}

/** What a person edits of a preset: for copies and exports. */
export type PresetDraft = Pick<
  AgentPreset,
  | "name"
  | "description"
  | "promptSections"
  | "suppressPromptSections"
  | "disabledToolGroups"
  | "disabledTools"
  | "channelId"
  | "modelId"
  | "effort"
  | "permissionMode"
  | "skillSlugs"
  | "mcpServerNames"
  | "allowSubagents"
  | "basePresetId"
>;

export function toPresetDraft(preset: AgentPreset): PresetDraft {
  // Skill and server lists skip `filled`, because an empty one means none and dropping it would
  // allow everything.
  return withoutAbsent({
    name: preset.name,
    description: preset.description,
    promptSections: filled(preset.promptSections),
    suppressPromptSections: filled(preset.suppressPromptSections),
    disabledToolGroups: filled(preset.disabledToolGroups),
    disabledTools: filled(preset.disabledTools),
    channelId: preset.channelId || undefined,
    modelId: preset.modelId || undefined,
    effort: preset.effort || undefined,
    permissionMode: preset.permissionMode || undefined,
    skillSlugs: preset.skillSlugs,
    mcpServerNames: preset.mcpServerNames,
    allowSubagents: preset.allowSubagents,
    basePresetId: preset.basePresetId,
  });
}

/** A copy that nobody can change, for as long as a run lasts. */
export function freezePreset(preset: AgentPreset): Readonly<AgentPreset> {
  const copy: Record<string, unknown> = { ...preset };
  for (const [key, value] of Object.entries(copy)) {
    // Copying before freezing leaves the caller's own lists and objects changeable.
    if (Array.isArray(value)) copy[key] = Object.freeze([...value]);
    else if (typeof value === "object" && value !== null) copy[key] = Object.freeze({ ...value });
  }
  return Object.freeze(copy) as unknown as Readonly<AgentPreset>;
}

export function union(...lists: (readonly string[] | undefined)[]): string[] {
  // The first occurrence sets the order: ["a", "b"] with ["b", "c"] gives ["a", "b", "c"].
  return [...new Set(lists.flatMap((list) => list ?? []))];
}

function filled(list: readonly string[] | undefined): readonly string[] | undefined {
  return list && list.length > 0 ? list : undefined;
}
