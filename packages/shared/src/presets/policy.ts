/** What a preset comes to in the circumstances of one run. Prompt, tools and permission check all read the policy. */
import { withoutAbsent } from "../fields";
import { DEFAULT_PERMISSION_MODE, stricterPermissionMode, type PermissionMode } from "../permissions";
import { isToolGroupId, ownToolName, TOOL_GROUPS, type ToolGroupId } from "../product-tools";
import type { EffortLevel } from "../reasoning";
import { freezePreset, union } from "./merge";
import type { AgentPreset, PresetReference, PresetScope, PromptSectionId } from "./preset";

export interface AgentPresetPolicy {
  readonly preset: Readonly<AgentPreset>;
  readonly presetReference: Readonly<PresetReference>;
  readonly source: PresetScope;
  readonly disabledToolGroups: readonly string[];
  readonly disabledTools?: readonly string[];
  readonly suppressPromptSections: readonly string[];
  /** Absent allows every Skill. */
  readonly allowedSkillSlugs?: readonly string[];
  /** Absent allows every server. */
  readonly allowedMcpServerNames?: readonly string[];
  readonly loadedMcpServerNames?: readonly string[];
  readonly allowSubagents: boolean;
  readonly permissionMode: PermissionMode;
  readonly effort?: EffortLevel;
  readonly pptCapabilityActive: boolean;
}

export interface PresetPolicyOptions {
  /** What the user set on the session; it replaces the preset's own mode. */
  userPermissionMode?: PermissionMode;
  /** Imposed by the caller. It can only make the run stricter. */
  permissionMode?: PermissionMode;
  loadedMcpServerNames?: readonly string[];
  pptCapabilityActive?: boolean;
}

/** These sections only speak of one group's tools, and so go with them. */
const sectionOfGroup: Partial<Record<ToolGroupId, PromptSectionId>> = {
  "task-graph": "task-graph",
  collaboration: "subagents",
  automation: "automation",
};

export function buildAgentPresetPolicy(
  preset: AgentPreset,
  reference: PresetReference,
  options: PresetPolicyOptions = {},
): AgentPresetPolicy {
  const disabledToolGroups = union(preset.disabledToolGroups, preset.allowSubagents === false ? ["collaboration"] : []);
  const sectionsOfGroups = disabledToolGroups.flatMap((id) => (isToolGroupId(id) && sectionOfGroup[id]) || []);
  const allowSubagents = !disabledToolGroups.includes("collaboration");
  const chosenMode = options.userPermissionMode ?? preset.permissionMode;
  return Object.freeze(
    withoutAbsent({
      preset: freezePreset(preset),
      presetReference: Object.freeze({ ...reference }),
      source: reference.presetScope,
      disabledToolGroups: Object.freeze(disabledToolGroups),
      disabledTools: frozen(preset.disabledTools),
      suppressPromptSections: Object.freeze(union(preset.suppressPromptSections, sectionsOfGroups)),
      allowedSkillSlugs: frozen(preset.skillSlugs),
      allowedMcpServerNames: frozen(preset.mcpServerNames),
      loadedMcpServerNames: frozen(options.loadedMcpServerNames),
      allowSubagents,
      permissionMode: stricterPermissionMode(chosenMode, options.permissionMode) ?? DEFAULT_PERMISSION_MODE,
      effort: preset.effort || undefined,
      pptCapabilityActive: options.pptCapabilityActive === true && !disabledToolGroups.includes("ppt-materials"),
    }),
  );
}

/**
 * Whether the policy takes a tool away. A tool of a server is named `mcp__<server>__<tool>`; presets name the
 * product's tools by their last part, and a tool of the user's own servers by its whole name.
 */
export function isToolDisabled(policy: AgentPresetPolicy, toolName: string): boolean {
  const disabled = policy.disabledTools ?? [];
  if (disabled.includes(toolName)) return true;
  const name = ownToolName(toolName);
  return name !== undefined && disabledToolNames(policy).includes(name);
}

/** What a runtime does not offer: single tools, those of whole groups, and its own sub-agents. */
export function disabledToolNames({
  disabledTools = [],
  disabledToolGroups,
  allowSubagents,
}: AgentPresetPolicy): string[] {
  const ofGroups = TOOL_GROUPS.flatMap(({ id, tools }) =>
    disabledToolGroups.includes(id) ? tools.map(({ name }) => name) : [],
  );
  // Windows has a second shell, and who takes away the one means both.
  const otherShells = disabledTools.includes("Bash") ? ["PowerShell"] : [];
  return [...disabledTools, ...otherShells, ...ofGroups, ...(allowSubagents ? [] : ["Agent"])];
}

export function isMcpServerAllowed(policy: AgentPresetPolicy, serverName: string): boolean {
  return policy.allowedMcpServerNames?.includes(serverName) ?? true;
}

function frozen(list: readonly string[] | undefined): readonly string[] | undefined {
  return list && Object.freeze([...list]);
}
