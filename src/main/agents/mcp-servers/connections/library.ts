/*
 * Loads the protocol library's client, two web transports, message helpers and schemas, and hands
 * them out as one flat object. Its type is derived from the loader, so a change to what is
 * returned reaches every user of the type.
 */
import { preload } from "@riziro/agent-core/preload";

export type McpLibrary = Awaited<ReturnType<typeof loadMcpLibrary>>;

/** Not at start: most of it is needed only by who has servers. */
export async function loadMcpLibrary() {
  await preload("@modelcontextprotocol/sdk/client/index.js");
  await preload("@modelcontextprotocol/sdk/client/streamableHttp.js");
  await preload("@modelcontextprotocol/sdk/client/sse.js");
  const [client, http, sse, stdio, types] = await Promise.all([
    import("@modelcontextprotocol/sdk/client/index.js"),
    import("@modelcontextprotocol/sdk/client/streamableHttp.js"),
    import("@modelcontextprotocol/sdk/client/sse.js"),
    import("@modelcontextprotocol/sdk/shared/stdio.js"),
    import("@modelcontextprotocol/sdk/types.js"),
  ]);
  const { ToolListChangedNotificationSchema: ToolsChanged, CompatibilityCallToolResultSchema: CallResult } = types;
  const { ResultSchema, ToolSchema } = types;
  // Where two modules export the same name, the later spread wins.
  return { ...client, ...http, ...sse, ...stdio, ToolsChanged, CallResult, ResultSchema, ToolSchema };
}
