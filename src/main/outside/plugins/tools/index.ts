/** What plugins offer to agents. A page that nobody sees runs each tool, and all runtimes have them like any other. */
import { createHash } from "node:crypto";
import { textOutcome, type AgentTool } from "@riziro/agent-core/contract";
import { thatFit } from "@riziro/agent-core/foreign-tools";
import { messageOf } from "@riziro/shared";
import type { PluginToolContribution, PluginToolParameter } from "@riziro/shared/plugins";
import { isMcpServerAllowed, type AgentPresetPolicy } from "@riziro/shared/presets";
import * as z from "zod";
import type { Grants } from "../grants";
import type { Plugin, PluginLibrary } from "../packages";
import type { ToolCalls } from "./calls";

export { createToolCalls } from "./calls";

interface AgentToolsPorts {
  library: Pick<PluginLibrary, "findAll">;
  grants: Pick<Grants, "ofPlugin">;
  calls: ToolCalls;
}

const LONGEST_TEXT = 100_000;

/**
 * Names a plugin to a model. Nobody can find another id for the same name, and with a tool's id it is as long as
 * providers take.
 */
export const toolServerOf = (pluginId: string): string =>
  `plugin-${createHash("sha256").update(pluginId).digest("hex").slice(0, 16)}`;

export function createAgentTools({ library, grants, calls }: AgentToolsPorts) {
  function toolOf({ manifest }: Plugin, contribution: PluginToolContribution): AgentTool {
    const { id, title, description, parameters } = contribution;
    const input = z.strictObject(
      Object.fromEntries(Object.entries(parameters).map(([name, parameter]) => [name, schemaOf(name, parameter)])),
    );
    return {
      server: toolServerOf(manifest.id),
      name: id,
      title: `${manifest.name} · ${title}`,
      description: `[${manifest.name}] ${description}`,
      input,
      foreign: { server: { name: manifest.name, type: "plugin" }, parameters: z.toJSONSchema(input) },
      async run(args, { signal }) {
        try {
          return textOutcome(JSON.stringify(await calls.run(manifest.id, contribution, args as never, signal)));
        } catch (error) {
          return { ...textOutcome(messageOf(error) || "插件工具执行失败"), isError: true };
        }
      },
    };
  }

  return async function toolsFor({ policy }: { policy: AgentPresetPolicy }): Promise<AgentTool[]> {
    const offering = (await library.findAll()).filter(
      (plugin) =>
        plugin.enabled &&
        grants.ofPlugin(plugin).grantedPermissions.includes("agent.tools") &&
        // A preset that names the servers of its agents means no others.
        isMcpServerAllowed(policy, toolServerOf(plugin.manifest.id)),
    );
    return offering.flatMap((plugin) => {
      const all = (plugin.manifest.contributes.tools ?? []).map((tool) => toolOf(plugin, tool));
      const tools = thatFit(all, (tool) => tool.description.length + JSON.stringify(tool.foreign?.parameters).length);
      const omitted = all.length - tools.length;
      if (omitted > 0) console.warn(`[插件] ${plugin.manifest.id} 的工具说明过长，${omitted} 个工具本轮不提供`);
      return tools;
    });
  };
}

const types = { string: z.string().max(LONGEST_TEXT), number: z.number(), boolean: z.boolean() };

function schemaOf(name: string, { type, description, required }: PluginToolParameter): z.ZodType {
  const schema = types[type];
  return (required ? schema : schema.optional()).describe(description || name);
}
