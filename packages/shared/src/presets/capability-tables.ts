import type { CapabilityTool, PromptSectionId } from "./capability";
import {
  AGENT_PRESET_BASE_TOOLS,
  AGENT_PRESET_CAPABILITY_GROUPS,
  OTHER_TOOLS,
  PRODUCT_TOOL_SERVERS,
} from "./capability-groups";

export type CapabilityGroupId = (typeof AGENT_PRESET_CAPABILITY_GROUPS)[number]["id"];

export const AGENT_PRESET_TOOL_GROUPS: readonly CapabilityGroupId[] = AGENT_PRESET_CAPABILITY_GROUPS.map(
  ({ id }) => id,
);

/** For questions about ids from outside. */
export const AGENT_PRESET_CAPABILITY_GROUP_IDS: ReadonlySet<string> = new Set(AGENT_PRESET_TOOL_GROUPS);

export const AGENT_PRESET_TOOL_NAMES: readonly string[] = AGENT_PRESET_CAPABILITY_GROUPS.flatMap(
  ({ toolNames }) => toolNames,
);

/** What a preset can switch off alone. */
export const AGENT_PRESET_TOOLS: readonly CapabilityTool[] = [
  ...AGENT_PRESET_BASE_TOOLS,
  ...AGENT_PRESET_CAPABILITY_GROUPS.flatMap(({ tools }): readonly CapabilityTool[] => tools),
];
export const isPresetToolName = (name: string): boolean => AGENT_PRESET_TOOLS.some((tool) => tool.name === name);

const ownServers = new Set<string>(PRODUCT_TOOL_SERVERS);

/** A tool's name without the server in front. Undefined when a server offers it that is not the product's own. */
export function ownToolName(toolName: string): string | undefined {
  const [, server, name = toolName] = /^mcp__(.+?)__(.+)$/.exec(toolName) ?? [];
  return server && !ownServers.has(server) ? undefined : name;
}

const toolLabels = new Map<string, string>([
  ...Object.entries(OTHER_TOOLS),
  ...AGENT_PRESET_TOOLS.map(({ name, label }) => [name, label] as const),
]);

/** What a tool of the product does, in a few words; undefined for any other. */
export const labelOfOwnTool = (toolName: string): string | undefined => toolLabels.get(ownToolName(toolName) ?? "");

/** Undefined for a tool that no preset names. */
export function groupOfOwnTool(toolName: string): CapabilityGroupId | undefined {
  const name = ownToolName(toolName) ?? "";
  return AGENT_PRESET_CAPABILITY_GROUPS.find(({ toolNames }) => toolNames.includes(name))?.id;
}

/** Some servers have names that only models read. Their tool's name says enough. */
export const readableToolName = (toolName: string): string =>
  toolName.replace(/^mcp__(?:unnamed_[0-9a-f]{6}|plugin-[0-9a-f]{16}|(.+?))__/, (_, server?: string) =>
    server ? `${server} / ` : "",
  );

/** Which section of the system prompt goes when a group is off. */
export const AGENT_PRESET_GROUP_PROMPT_SECTIONS: ReadonlyMap<string, PromptSectionId> = new Map(
  AGENT_PRESET_CAPABILITY_GROUPS.flatMap(({ id, suppressPromptSection }) =>
    suppressPromptSection ? [[id, suppressPromptSection]] : [],
  ),
);
