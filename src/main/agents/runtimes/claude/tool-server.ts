import type { McpSdkServerConfigWithInstance } from "@anthropic-ai/claude-agent-sdk/core";
import { parametersOf, textOutcome, type AgentTool } from "@riziro/agent-core/contract";
import { messageOf } from "@riziro/shared";
import type { ClaudeLibrary } from "./library";

/** For what a server asks its user. Ours ask nothing, and the library would take some milliseconds for each to be ready. */
const jsonSchemaValidator = {
  getValidator(): never {
    throw new Error("A tool of the host asks through the host");
  },
};

/**
 * The host's tools in the form in which the library calls them. Its own way to define one takes only schemas of our
 * making, and a person's servers bring theirs.
 */
export function createToolServer(
  { ToolServer, ListToolsRequestSchema, CallToolRequestSchema }: ClaudeLibrary,
  name: string,
  tools: readonly AgentTool[],
  stopped: AbortSignal,
): McpSdkServerConfigWithInstance {
  const server = new ToolServer({ name, version: "1.0.0" }, { capabilities: { tools: {} }, jsonSchemaValidator });
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: tools.map((tool) => ({
      name: tool.name,
      description: tool.description,
      inputSchema: { ...parametersOf(tool), type: "object" as const },
      // The library runs only such calls side by side. What they may do is the host's decision.
      ...(tool.runsBesideOthers && { annotations: { readOnlyHint: true } }),
      // Otherwise it may hide behind a search.
      _meta: { "anthropic/alwaysLoad": true },
    })),
  }));
  server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal, _meta }) => {
    const tool = tools.find((one) => one.name === params.name);
    const call = { toolUseId: String(_meta?.["claudecode/toolUseId"]), signal: AbortSignal.any([signal, stopped]) };
    try {
      if (!tool) throw new Error(`Tool ${params.name} not found`);
      return { ...(await tool.run(tool.input.parse(params.arguments ?? {}), call)) };
    } catch (error) {
      return { ...textOutcome(messageOf(error)), isError: true };
    }
  });
  // The library only connects it.
  return { type: "sdk", name, instance: server as unknown as McpSdkServerConfigWithInstance["instance"] };
}
