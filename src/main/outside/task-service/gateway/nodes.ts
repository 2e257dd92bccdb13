/** Who can be given tasks. */
import type { Capability } from "../protocol/capabilities";

export interface TaskNode {
  agentId: string;
  /** Another one after every start. */
  instanceId: string;
  displayName: string;
  version: string;
  status: "online" | "offline";
  endpoint: { transport: string; address: string };
  capabilities: readonly Capability[];
  workspaceBindings: string[];
  /** So many tasks run there at once. */
  maxConcurrency: number;
  policy: { allowDelegation: boolean; maxDelegationDepth: number };
  registeredAt: number;
  lastHeartbeatAt: number;
}

export type TaskNodes = ReturnType<typeof createTaskNodes>;

export function createTaskNodes() {
  const nodes = new Map<string, TaskNode>();
  /** A node that has started anew is not changed by what its former self still says. */
  function change(agentId: string, instanceId: string, fields: Partial<TaskNode>): void {
    const node = nodes.get(agentId);
    if (node?.instanceId === instanceId) nodes.set(agentId, { ...node, ...fields });
  }
  return {
    register: (node: TaskNode) => void nodes.set(node.agentId, node),
    heartbeat: (agentId: string, instanceId: string, at: number) =>
      change(agentId, instanceId, { lastHeartbeatAt: at }),
    deregister: (agentId: string, instanceId: string) => change(agentId, instanceId, { status: "offline" }),
    get: (agentId: string) => nodes.get(agentId),
    discover: (wanted: { status?: TaskNode["status"]; capability?: string | undefined }) =>
      [...nodes.values()].filter(
        ({ status, capabilities }) =>
          (!wanted.status || status === wanted.status) &&
          (!wanted.capability || (capabilities as readonly string[]).includes(wanted.capability)),
      ),
  };
}
