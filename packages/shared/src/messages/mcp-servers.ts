import { push, request } from "./row";

export const mcpServerMessages = {
  "agent:get-capabilities": request<[workspaceSlug: string]>().scoped("getWorkspaceCapabilities"),
  "agent:get-mcp-config": request<[workspaceSlug: string]>().scoped("getWorkspaceMcpConfig"),
  "agent:save-mcp-config": request<[workspaceSlug: string, config: unknown]>().scoped("saveWorkspaceMcpConfig"),
  "agent:list-global-mcp": request().scoped("listGlobalMcpServers"),
  "agent:save-global-mcp": request<[definition: unknown, mode: "create" | "update"]>().scoped("saveGlobalMcpServer"),
  "agent:delete-global-mcp": request<[name: string]>().scoped("deleteGlobalMcpServer"),
  "agent:list-workspace-global-mcp": request<[workspaceSlug: string]>().scoped("listWorkspaceGlobalMcpServers"),
  "agent:test-mcp-server": request<[name: string, entry: unknown, workspaceSlug?: string]>().scoped("testMcpServer"),
  "agent:restart-mcp-server": request<[name: string, workspaceSlug?: string]>().scoped("restartMcpServer"),
  "agent:get-mcp-connection-status": request().scoped("getMcpConnectionStatus"),
  "agent:capabilities-changed": push().as("onCapabilitiesChanged"),
};
