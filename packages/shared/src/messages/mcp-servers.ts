import { push, request } from "./row";
import type {
  McpConnectionStatus,
  McpTestResult,
  ShownGlobalMcp,
  ShownMcpConfig,
  ShownMcpEntry,
  WorkspaceCapabilities,
  WorkspaceGlobalMcpItem,
} from "./types/mcp-server";

/** Servers of agent tools, of the user and of each workspace. */
export const mcpServerMessages = {
  "agent:get-capabilities": request<[workspaceSlug: string], WorkspaceCapabilities>().scoped(
    "getWorkspaceCapabilities",
  ),
  "agent:get-mcp-config": request<[workspaceSlug: string], ShownMcpConfig>().scoped("getWorkspaceMcpConfig"),
  /** With the configuration that the page had `seen`, only what it changed is stored, and no other window's work lost. */
  "agent:save-mcp-config": request<
    [workspaceSlug: string, config: ShownMcpConfig, seen?: ShownMcpConfig],
    void
  >().scoped("saveWorkspaceMcpConfig"),
  "agent:list-global-mcp": request<[], ShownGlobalMcp[]>().scoped("listGlobalMcpServers"),
  "agent:save-global-mcp": request<[definition: ShownGlobalMcp, mode: "create" | "update"], void>().scoped(
    "saveGlobalMcpServer",
  ),
  "agent:delete-global-mcp": request<[name: string], void>().scoped("deleteGlobalMcpServer"),
  "agent:list-workspace-global-mcp": request<[workspaceSlug: string], WorkspaceGlobalMcpItem[]>().scoped(
    "listWorkspaceGlobalMcpServers",
  ),
  "agent:test-mcp-server": request<
    [name: string, entry: ShownMcpEntry, workspaceSlug?: string],
    McpTestResult
  >().scoped("testMcpServer"),
  "agent:restart-mcp-server": request<
    [name: string, workspaceSlug?: string],
    { ok: boolean; message: string }
  >().scoped("restartMcpServer"),
  "agent:get-mcp-connection-status": request<[], McpConnectionStatus[]>().scoped("getMcpConnectionStatus"),
  "agent:capabilities-changed": push().as("onCapabilitiesChanged"),
};
