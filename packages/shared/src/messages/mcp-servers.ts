import { push, request } from "./row";
import type {
  GlobalMcpDefinition,
  McpServerEntry,
  McpTestResult,
  WorkspaceCapabilities,
  WorkspaceGlobalMcpItem,
  WorkspaceMcpConfig,
} from "./types/mcp-server";

/** Servers of agent tools, of the user and of each workspace. */
export const mcpServerMessages = {
  "agent:get-capabilities": request<[workspaceSlug: string], WorkspaceCapabilities>().scoped(
    "getWorkspaceCapabilities",
  ),
  "agent:get-mcp-config": request<[workspaceSlug: string], WorkspaceMcpConfig>().scoped("getWorkspaceMcpConfig"),
  "agent:save-mcp-config": request<[workspaceSlug: string, config: WorkspaceMcpConfig], void>().scoped(
    "saveWorkspaceMcpConfig",
  ),
  "agent:list-global-mcp": request<[], GlobalMcpDefinition[]>().scoped("listGlobalMcpServers"),
  "agent:save-global-mcp": request<[definition: GlobalMcpDefinition, mode: "create" | "update"], void>().scoped(
    "saveGlobalMcpServer",
  ),
  "agent:delete-global-mcp": request<[name: string], void>().scoped("deleteGlobalMcpServer"),
  "agent:list-workspace-global-mcp": request<[workspaceSlug: string], WorkspaceGlobalMcpItem[]>().scoped(
    "listWorkspaceGlobalMcpServers",
  ),
  "agent:test-mcp-server": request<
    [name: string, entry: McpServerEntry, workspaceSlug?: string],
    McpTestResult
  >().scoped("testMcpServer"),
  "agent:restart-mcp-server": request<
    [name: string, workspaceSlug?: string],
    { ok: boolean; message: string }
  >().scoped("restartMcpServer"),
  "agent:get-mcp-connection-status": request().scoped("getMcpConnectionStatus"),
  "agent:capabilities-changed": push().as("onCapabilitiesChanged"),
};
