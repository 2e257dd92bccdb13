import { preload } from "@riziro/agent-core/preload";

export type ClaudeLibrary = Awaited<ReturnType<typeof loadLibrary>>;

/** Not at start: it takes a fifth of a second, and many people never choose this runtime. The relay needs undici. */
export async function loadLibrary() {
  await Promise.all([preload("@anthropic-ai/claude-agent-sdk/core"), preload("undici")]);
  const [sdk, { Server }, { ListToolsRequestSchema, CallToolRequestSchema }] = await Promise.all([
    import("@anthropic-ai/claude-agent-sdk/core"),
    import("@modelcontextprotocol/sdk/server/index.js"),
    import("@modelcontextprotocol/sdk/types.js"),
  ]);
  return { ...sdk, ToolServer: Server, ListToolsRequestSchema, CallToolRequestSchema };
}
