import type { AgentSessionRecord } from "./agent-session";
import type { AgentWorkspace } from "./workspace";

/** An address of a Core with the token that opens it. */
export interface CoreAddressInput {
  name: string;
  baseUrl: string;
  token: string;
}

export interface CoreEndpointInput {
  /** Absent adds an endpoint. */
  endpointId?: string;
  label?: string;
  baseUrl: string;
  /** Absent keeps the stored one. */
  token?: string;
}

export interface CoreEndpointTest {
  latencyMs: number;
  coreId: string;
  version: string;
  platform?: string;
  osId?: string;
}

/** What the selected Core had when it was last reached. */
export interface CoreCatalogCache {
  targetId: string;
  savedAt: number;
  coreId?: string;
  sessions?: AgentSessionRecord[];
  workspaces?: AgentWorkspace[];
}

/** A place where agents can run: this machine, a paired one, or one reached over SSH. */
export interface ExecutionEnvironment {
  id: string;
  name: string;
  kind: "local" | "paired" | "ssh";
  targetId?: string;
  sshHost?: string;
  folders: string[];
  worktreeDefault?: true;
  envVars: Record<string, string>;
  lifecycle: "app" | "detached";
  createdAt: number;
  updatedAt: number;
}

export interface ExecutionEnvironmentList {
  environments: ExecutionEnvironment[];
  /** The first one on this computer. It always stays. */
  homeId?: string;
  currentId?: string;
  /** There is a program that can be brought to a host over SSH. */
  canDeploy: boolean;
}

export interface ExecutionEnvironmentInput {
  name: string;
  kind: ExecutionEnvironment["kind"];
  targetId?: string;
  sshHost?: string;
  folders: string[];
  worktreeDefault?: boolean;
  envVars: Record<string, string>;
  lifecycle?: ExecutionEnvironment["lifecycle"];
}
export type ExecutionEnvironmentUpdate = Partial<Omit<ExecutionEnvironmentInput, "kind">> & { id: string };
