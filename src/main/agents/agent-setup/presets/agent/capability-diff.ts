/** What a change of preset gives an agent, and what it takes away. */
import { PERMISSION_MODE_LABELS, PERMISSION_MODES, type PermissionMode } from "@riziro/shared/permissions";
import { buildAgentPresetPolicy, type AgentPreset, type PresetReference } from "@riziro/shared/presets";
import { TOOL_GROUPS, PRESET_TOOLS } from "@riziro/shared/product-tools";

/**
 * An undefined list allows everything, while an empty one is still a list. Names are compared only
 * when both sides have a list; otherwise `added` and `removed` stay empty and at most one of the
 * flags is set.
 */
interface AllowListChange {
  added: string[];
  removed: string[];
  /** There was a list before, and everything is allowed now. */
  expandedToAll: boolean;
  /**
   * Everything was allowed before and a list applies now. That is a loss, so `gainsOf` passes over
   * it.
   */
  limited: boolean;
}

interface PresetCapabilityDiff {
  enabledToolGroups: string[];
  disabledToolGroups: string[];
  enabledTools: string[];
  disabledTools: string[];
  skills: AllowListChange;
  mcpServers: AllowListChange;
  permissionMode: { from: PermissionMode; to: PermissionMode; elevated: boolean };
  subagentsEnabled: boolean;
  subagentsDisabled: boolean;
  elevatesCapabilities: boolean;
}

type List = readonly string[] | undefined;
/**
 * Answers what `others` has and `list` lacks, so the order of arguments matters: (["a"], ["a",
 * "b"]) gives ["b"], and the reverse gives nothing.
 */
const missingFrom = (list: List = [], others: List = []) => others.filter((name) => !list.includes(name));

const compareAllowLists = (from: List, to: List): AllowListChange => ({
  added: from && to ? missingFrom(from, to) : [],
  removed: from && to ? missingFrom(to, from) : [],
  expandedToAll: from !== undefined && to === undefined,
  limited: from === undefined && to !== undefined,
});

/** Both presets are effective ones, with what they have from their bases. */
export function diffPresetCapabilities(
  fromPreset: AgentPreset,
  fromReference: PresetReference,
  toPreset: AgentPreset,
  toReference: PresetReference,
): PresetCapabilityDiff {
  const from = buildAgentPresetPolicy(fromPreset, fromReference);
  const to = buildAgentPresetPolicy(toPreset, toReference);
  const modes = { from: from.permissionMode, to: to.permissionMode };
  // The rank of a mode is its position, so this holds only while PERMISSION_MODES runs from the
  // strictest to the freest.
  const elevated = PERMISSION_MODES.indexOf(modes.to) > PERMISSION_MODES.indexOf(modes.from);
  // Policies name what is disabled, so a tool counts as enabled when the old list has it and the
  // new one does not. From ["a", "b"] to ["b"], "a" is enabled and nothing is disabled.
  const diff = {
    enabledToolGroups: missingFrom(to.disabledToolGroups, from.disabledToolGroups),
    disabledToolGroups: missingFrom(from.disabledToolGroups, to.disabledToolGroups),
    enabledTools: missingFrom(to.disabledTools, from.disabledTools),
    disabledTools: missingFrom(from.disabledTools, to.disabledTools),
    skills: compareAllowLists(from.allowedSkillSlugs, to.allowedSkillSlugs),
    mcpServers: compareAllowLists(from.allowedMcpServerNames, to.allowedMcpServerNames),
    permissionMode: { ...modes, elevated },
    subagentsEnabled: !from.allowSubagents && to.allowSubagents,
    subagentsDisabled: from.allowSubagents && !to.allowSubagents,
  };
  // Taken from the same list that the person reads, so the flag and the words cannot disagree.
  return { ...diff, elevatesCapabilities: gainsOf(diff).length > 0 };
}

/**
 * An id without a known group is shown as it is.
 */
const groupLabel = (id: string) => TOOL_GROUPS.find((group) => group.id === id)?.label ?? id;
const toolLabel = (name: string) => PRESET_TOOLS.find((tool) => tool.name === name)?.label ?? name;

/** What the agent may do afterwards and may not now, in words for the person who has to agree. */
export function gainsOf(diff: Omit<PresetCapabilityDiff, "elevatesCapabilities">): string[] {
  const { permissionMode, skills, mcpServers } = diff;
  const ofList = (name: string, { added, expandedToAll }: AllowListChange) =>
    expandedToAll ? `全部${name}` : added.length > 0 && `${name} ${added.join("、")}`;
  // Conditions that do not hold leave false in the list, which the filter takes out; an empty
  // result means that nothing is gained.
  return [
    permissionMode.elevated &&
      `权限模式由“${PERMISSION_MODE_LABELS[permissionMode.from]}”变为“${PERMISSION_MODE_LABELS[permissionMode.to]}”`,
    ...diff.enabledToolGroups.map((id) => `工具组“${groupLabel(id)}”`),
    ...diff.enabledTools.map((name) => `工具“${toolLabel(name)}”`),
    ofList("Skill", skills),
    ofList("MCP 服务器", mcpServers),
    diff.subagentsEnabled && "委派子会话",
  ].filter((gain) => gain !== false);
}
