import { asText, isRecord } from "@riziro/shared";
import {
  BUILTIN_AGENT_PRESETS,
  PRESET_FIELDS,
  SUPPRESSIBLE_PROMPT_SECTIONS,
  type AgentPreset,
} from "@riziro/shared/presets";
import { isPresetToolName, isToolGroupId } from "@riziro/shared/product-tools";

export const isBuiltinId = (id: string) => BUILTIN_AGENT_PRESETS.some((preset) => preset.id === id);

export const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((text): text is string => typeof text === "string" && text.trim() !== "") : [];

/** Why this is no preset that a file can hold under its id. */
export function faultOf(stored: unknown): string | undefined {
  if (!isRecord(stored)) return "invalid-json";
  const [id] = textsOf([stored.id]).map((text) => text.trim());
  if (!id) return "missing-id";
  if (!isPresetId(id)) return "invalid-id";
  if (id === "_config") return "reserved-id";
  if (isBuiltinId(id)) return "builtin-shadowed";
  return textsOf([stored.name]).length === 0 ? "missing-name" : undefined;
}

export const isPresetId = (id: string) => /^[\w-]{1,128}$/.test(id);

const knownValues = {
  suppressPromptSections: (name: string) => (SUPPRESSIBLE_PROMPT_SECTIONS as readonly string[]).includes(name),
  disabledToolGroups: isToolGroupId,
  disabledTools: isPresetToolName,
};

const FIRST_FIELDS = ["id", "name", "description", "version", "isBuiltin", "createdAt", "updatedAt"] as const;

/** As a file holds it. Where it lies says the rest. */
export function storedPreset({
  scope: _scope,
  workspaceSlug: _slug,
  enabledInWorkspace: _enabled,
  schema: _schema,
  ...fields
}: Record<string, unknown> | (AgentPreset & { schema?: unknown })): Record<string, unknown> {
  const preset = fields as Record<string, unknown>;
  const first = FIRST_FIELDS.filter((name) => preset[name] !== undefined).map((name) => [name, preset[name]]);
  return { ...Object.fromEntries(first), ...preset };
}

/** People write these files by hand. Fields that we do not know are carried along. */
export function presetFrom(
  { schema: _schema, enabledInWorkspace: _enabled, workspaceSlug: _slug, ...stored }: Record<string, unknown>,
  place: Pick<AgentPreset, "scope" | "workspaceSlug">,
): AgentPreset {
  const description = asText(stored.description);
  const preset = { ...stored, id: String(stored.id).trim(), description, isBuiltin: false, ...place } as AgentPreset;
  for (const [field, isKnown] of Object.entries(knownValues) as [keyof typeof knownValues, typeof isPresetId][]) {
    preset[field] = textsOf([stored[field]].flat()).filter(isKnown);
    if (preset[field].length === 0) delete preset[field];
  }
  for (const field of ["promptSections", "skillSlugs", "mcpServerNames"] as const) {
    if (stored[field] == null) delete preset[field];
    else preset[field] = textsOf([stored[field]].flat());
  }
  // A session that is bound to the preset would carry such a value on, and could not run.
  for (const field of ["channelId", "modelId", "effort"] as const) {
    if (PRESET_FIELDS[field].faultOf(stored[field])) delete preset[field];
  }
  if (textsOf([stored.version]).length === 0) delete preset.version;
  // Whoever names a limit wants one; a misspelt one must not mean that there is none.
  if (preset.permissionMode && !["plan", "bypassPermissions"].includes(preset.permissionMode)) {
    preset.permissionMode = "auto";
  }
  if (stored.allowSubagents == null) delete preset.allowSubagents;
  else preset.allowSubagents = stored.allowSubagents === true;
  const { basePresetReference: base } = preset;
  if (base?.presetScope === "workspace" && place.workspaceSlug) {
    // Other people, whose presets arrive with the project, call their workspace otherwise.
    preset.basePresetReference = { ...base, workspaceSlug: place.workspaceSlug };
  }
  if (preset.basePresetId && !preset.basePresetReference && !isBuiltinId(preset.basePresetId)) {
    console.warn(`[Agent 预设] 保留非法派生基座待诊断: ${preset.name || preset.id} → ${preset.basePresetId}`);
    return { ...preset, migrationStatus: "invalid-base", migrationReason: `非法派生基座: ${preset.basePresetId}` };
  }
  return preset;
}
