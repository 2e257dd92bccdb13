import type { WorkspaceSkill } from "./skill";

/** How to reach a server of agent tools, and whether agents load it. */
export type McpServerEntry = McpProgramEntry | McpAddressEntry;

interface McpEntryDetails {
  enabled: boolean;
  isBuiltin?: boolean;
  externalStatePaths?: string[];
  lastTestResult?: McpTestResult & { timestamp: number };
}

export interface McpProgramEntry extends McpEntryDetails {
  type: "stdio";
  command: string;
  args?: string[];
  env?: Record<string, string>;
  timeout?: number;
}

export interface McpAddressEntry extends McpEntryDetails {
  type: "http" | "sse";
  url: string;
  headers?: Record<string, string>;
}

export interface WorkspaceMcpConfig {
  servers: Record<string, McpServerEntry>;
}

/** A server that the user defined once for several workspaces. */
export interface GlobalMcpDefinition {
  name: string;
  entry: McpServerEntry;
  workspaceIds: string[];
}

export interface WorkspaceGlobalMcpItem {
  name: string;
  enabled: boolean;
  /** The workspace has a server of the same name, which wins. */
  shadowed: boolean;
}

export interface McpTestResult {
  success: boolean;
  message: string;
  tools?: { name: string; readOnly?: boolean }[];
  serverInfo?: unknown;
  reason?:
    | "command-missing"
    | "handshake-timeout"
    | "unauthorized"
    | "forbidden"
    | "protocol-incompatible"
    | "network"
    | "unknown";
}

export interface WorkspaceCapabilities {
  mcpServers: { name: string; type: McpServerEntry["type"]; enabled: boolean }[];
  skills: WorkspaceSkill[];
}
