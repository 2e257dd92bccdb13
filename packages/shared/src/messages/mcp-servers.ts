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
  "agent:get-capabilities": request<[workspaceSlug: string], WorkspaceCapabilities>()
    .servedByCore("resource", "getWorkspaceCapabilities")
    .as("getWorkspaceCapabilities"),
  "agent:get-mcp-config": request<[workspaceSlug: string], ShownMcpConfig>()
    .servedByCore("resource", "getWorkspaceMcpConfig")
    .as("getWorkspaceMcpConfig"),
  /** With the configuration that the page had `seen`, only what it changed is stored, and no other window's work lost. */
  "agent:save-mcp-config": request<[workspaceSlug: string, config: ShownMcpConfig, seen?: ShownMcpConfig], void>()
    .servedByCore("resource", "saveWorkspaceMcpConfig")
    .as("saveWorkspaceMcpConfig"),
  "agent:list-global-mcp": request<[], ShownGlobalMcp[]>()
    .servedByCore("resource", "listGlobalMcpServers", { needs: "resources.operations.v1" })
    .as("listGlobalMcpServers"),
  /** The same holds for the server itself. */
  "agent:save-global-mcp": request<
    [definition: ShownGlobalMcp, mode: "create" | "update", seen?: ShownGlobalMcp],
    void
  >()
    .servedByCore("resource", "saveGlobalMcpServer", { needs: "resources.operations.v1" })
    .as("saveGlobalMcpServer"),
  "agent:delete-global-mcp": request<[name: string], void>()
    .servedByCore("resource", "deleteGlobalMcpServer", { needs: "resources.operations.v1" })
    .as("deleteGlobalMcpServer"),
  "agent:list-workspace-global-mcp": request<[workspaceSlug: string], WorkspaceGlobalMcpItem[]>()
    .servedByCore("resource", "listWorkspaceGlobalMcpServers", { needs: "resources.operations.v1" })
    .as("listWorkspaceGlobalMcpServers"),
  "agent:test-mcp-server": request<[name: string, entry: ShownMcpEntry, workspaceSlug?: string], McpTestResult>()
    .servedByCore("resource", "probeMcpServer")
    .as("testMcpServer"),
  "agent:restart-mcp-server": request<[name: string, workspaceSlug?: string], { ok: boolean; message: string }>()
    .servedByCore("resource", "restartMcpServer")
    .as("restartMcpServer"),
  "agent:get-mcp-connection-status": request<[], McpConnectionStatus[]>()
    .servedByCore("resource", "listMcpConnectionSnapshots")
    .as("getMcpConnectionStatus"),
  "agent:capabilities-changed": push().servedByCore("session").as("onCapabilitiesChanged"),
};
