/** The product's own tools for agents: what people call them, and whether one is the product's. */
import { BASE_TOOLS, OTHER_TOOLS, PRODUCT_TOOL_SERVERS, TOOL_GROUPS, type ProductTool } from "./catalog";

export * from "./catalog";

export type ToolGroupId = (typeof TOOL_GROUPS)[number]["id"];

export const TOOL_GROUP_IDS: readonly ToolGroupId[] = TOOL_GROUPS.map(({ id }) => id);
/** For ids from outside. */
export const isToolGroupId = (id: string): id is ToolGroupId => (TOOL_GROUP_IDS as readonly string[]).includes(id);

/** What a preset can switch off alone. */
export const PRESET_TOOLS: readonly ProductTool[] = [
  ...BASE_TOOLS,
  ...TOOL_GROUPS.flatMap(({ tools }): readonly ProductTool[] => tools),
];
export const isPresetToolName = (name: string): boolean => PRESET_TOOLS.some((tool) => tool.name === name);

const ownServers = new Set<string>(PRODUCT_TOOL_SERVERS);

/** A tool's name without the server in front. Undefined when a server offers it that is not the product's own. */
export function ownToolName(toolName: string): string | undefined {
  const [, server, name = toolName] = /^mcp__(.+?)__(.+)$/.exec(toolName) ?? [];
  return server && !ownServers.has(server) ? undefined : name;
}

const labels = new Map<string, string>([
  ...Object.entries(OTHER_TOOLS),
  ...PRESET_TOOLS.map(({ name, label }) => [name, label] as const),
]);

/** What a tool of the product does, in a few words; undefined for any other. */
export const labelOfOwnTool = (toolName: string): string | undefined => labels.get(ownToolName(toolName) ?? "");

/** Undefined for a tool that no preset names. */
export function groupOfOwnTool(toolName: string): ToolGroupId | undefined {
  const name = ownToolName(toolName);
  return TOOL_GROUPS.find(({ tools }) => tools.some((tool) => tool.name === name))?.id;
}

/** Some servers have names that only models read. Their tool's name says enough. */
export const readableToolName = (toolName: string): string =>
  toolName.replace(/^mcp__(?:unnamed_[0-9a-f]{6}|plugin-[0-9a-f]{16}|(.+?))__/, (_, server?: string) =>
    server ? `${server} / ` : "",
  );
