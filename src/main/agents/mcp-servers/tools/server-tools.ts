/** The tools of a person's servers, as agents on all runtimes have them. */
import { fullToolName, type AgentTool } from "@riziro/agent-core/contract";
import { MOST_TOLD, thatFit } from "@riziro/agent-core/foreign-tools";
import { isRecord, shortened } from "@riziro/shared";
import { isMcpServerAllowed, type AgentPresetPolicy } from "@riziro/shared/presets";
import * as z from "zod";
import { connectTimeoutOf, type McpConnections, type ServerInUse } from "../connections";
import { classifyMcpFailure } from "../connections/failure";
import { outcomeOf } from "./call-outcome";
import { callableServerName, callableToolName } from "./tool-names";

/** How long a turn waits for a server that has no limit of its own. */
const TURN_WAIT_MS = 10_000;

/** A tool's description is in every request, and a whole manual there would leave no room for the conversation. */
const LONGEST_DESCRIPTION = 10_000;

/** Of a large server every tool is offered, with as few words for each as that takes. */
const BRIEF_DESCRIPTIONS = [300, 80];

/** What a tool takes is the server's to check. */
const ANYTHING = z.looseObject({});

/** A server that cannot be reached is left out of the turn. */
export async function toolsOfServers(
  servers: readonly ServerInUse[],
  policy: AgentPresetPolicy,
  connections: Pick<McpConnections, "toolsWithin" | "callTool">,
): Promise<AgentTool[]> {
  const allowed = servers.filter(({ name }) => isMcpServerAllowed(policy, name));
  const found = await Promise.all(allowed.map((server) => toolsOf(server, connections)));
  const disabled = policy.disabledTools ?? [];
  const tools = new Map<string, AgentTool>();
  for (const { tool, canonicalName } of found.flat()) {
    const name = fullToolName(tool);
    if (disabled.includes(canonicalName) || disabled.includes(name)) continue;
    if (tools.has(name)) console.warn(`[Pi MCP] 工具名冲突 ${name}，已跳过 ${canonicalName}`);
    else tools.set(name, tool);
  }
  return [...tools.values()];
}

type ListedTool = Awaited<ReturnType<McpConnections["toolsWithin"]>>[number];

const toldOf = ({ name, description = "", inputSchema }: ListedTool): number =>
  name.length + Math.min(description.length, LONGEST_DESCRIPTION) + JSON.stringify(inputSchema).length;

const isTooMuch = (tools: readonly ListedTool[]): boolean =>
  tools.reduce((sum, tool) => sum + toldOf(tool), 0) > MOST_TOLD;

const inBrief = (tool: ListedTool, longest: number): ListedTool => ({
  ...tool,
  description: tool.description && shortened(tool.description, longest),
  inputSchema: withoutDescriptions(tool.inputSchema) as ListedTool["inputSchema"],
});

function withoutDescriptions(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(withoutDescriptions);
  if (!isRecord(schema)) return schema;
  const said = Object.entries(schema).filter(([name, value]) => name !== "description" || typeof value !== "string");
  return Object.fromEntries(said.map(([name, value]) => [name, withoutDescriptions(value)]));
}

async function toolsOf(server: ServerInUse, connections: Pick<McpConnections, "toolsWithin" | "callTool">) {
  const { entry, name: serverName } = server;
  const callableName = callableServerName(serverName);
  const isRenamed = callableName !== serverName;
  const hasOwnLimit = entry.type === "stdio" && entry.timeout !== undefined;
  try {
    const all = await connections.toolsWithin(server, hasOwnLimit ? connectTimeoutOf(entry) : TURN_WAIT_MS);
    const told = BRIEF_DESCRIPTIONS.reduce(
      (tools, longest) => (isTooMuch(tools) ? all.map((tool) => inBrief(tool, longest)) : tools),
      all,
    );
    const listed = thatFit(told, toldOf);
    const omitted = all.length - listed.length;
    if (omitted > 0) console.warn(`[Pi MCP] ${serverName} 的工具说明过长，${omitted} 个工具本轮不提供`);
    return listed.map(({ name, description, inputSchema, annotations }) => {
      const called = { name, isReadOnly: annotations?.readOnlyHint === true };
      const tool: AgentTool = {
        server: callableName,
        name: callableToolName(serverName, name),
        // Where the model cannot use the person's name for the server, it still learns it.
        description: `${isRenamed ? `[${serverName}] ` : ""}${description?.slice(0, LONGEST_DESCRIPTION) || `Call MCP tool ${name} from server ${serverName}`}`,
        input: ANYTHING,
        foreign: {
          server: { name: serverName, type: entry.type, ...(omitted > 0 && { omitted }) },
          parameters: { ...inputSchema, properties: inputSchema.properties ?? {} },
          onlyReads: called.isReadOnly,
        },
        run: async (input, { signal }) => outcomeOf(await connections.callTool(server, called, input, signal)),
      };
      return { tool, canonicalName: `mcp__${serverName}__${name}` };
    });
  } catch (error) {
    // The server's own words may hold a key, and the page shows them.
    console.warn("[Pi MCP] 连接或列出 MCP 服务器工具失败，已跳过:", serverName, classifyMcpFailure(error));
    return [];
  }
}
