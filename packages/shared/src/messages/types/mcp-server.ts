import type { WorkspaceSkill } from "./skill";

/**
 * How to reach a server of agent tools, and whether agents load it. `Value` is what its variables and headers hold: a
 * text in the host. A page gets null for each, and sends null for one that shall stay as it is stored.
 */
export type McpServerEntry<Value = string> = McpProgramEntry<Value> | McpAddressEntry<Value>;

interface McpEntryDetails {
  enabled: boolean;
  isBuiltin?: boolean;
  /** Files that the server reads only when it starts. */
  externalStatePaths?: string[];
  lastTestResult?: McpServerTestResult;
}

interface McpProgramEntry<Value = string> extends McpEntryDetails {
  type: "stdio";
  command: string;
  args?: string[];
  env?: Record<string, Value>;
  /** Seconds. */
  timeout?: number;
}

interface McpAddressEntry<Value = string> extends McpEntryDetails {
  type: "http" | "sse";
  url: string;
  headers?: Record<string, Value>;
}

interface WorkspaceMcpConfig<Value = string> {
  servers: Record<string, McpServerEntry<Value>>;
}

/** A server that the user defined once for several workspaces. */
export interface GlobalMcpDefinition<Value = string> {
  name: string;
  entry: McpServerEntry<Value>;
  workspaceIds: string[];
}

export type ShownMcpEntry = McpServerEntry<string | null>;
export type ShownMcpConfig = WorkspaceMcpConfig<string | null> & {
  /** Servers of a project that no agent gets before the person has allowed them. */
  awaitingApproval?: string[];
};
export type ShownGlobalMcp = GlobalMcpDefinition<string | null>;

export interface WorkspaceGlobalMcpItem {
  name: string;
  enabled: boolean;
  /** The workspace has a server of the same name, which wins. */
  shadowed: boolean;
}

export type McpFailureKind =
  | "command-missing"
  | "handshake-timeout"
  | "unauthorized"
  | "forbidden"
  | "protocol-incompatible"
  | "network"
  | "unknown";

export interface McpTestResult {
  success: boolean;
  message: string;
  tools?: { name: string; readOnly?: boolean }[];
  serverInfo?: { name: string; version: string };
  reason?: McpFailureKind;
}

export type McpServerTestResult = McpTestResult & { timestamp: number };

/** A server as agents have it at this moment. One that nobody has needed yet has none. */
export interface McpConnectionStatus {
  serverName: string;
  workspaceSlug: string;
  state: "connecting" | "connected" | "failed";
  toolCount: number;
  /** Of a server that the host has started. */
  pid?: number;
  connectedAt?: number;
  lastUsedAt?: number;
  /** A file that it reads only at its start has changed since. */
  externalStateStale?: boolean;
  /** Why it failed. */
  message?: string;
}

export interface WorkspaceCapabilities {
  mcpServers: { name: string; type: McpServerEntry["type"]; enabled: boolean }[];
  skills: WorkspaceSkill[];
}
