import type { AgentSessionRecord } from "./session-record";

export type DelegationStatus = "running" | "completed" | "failed" | "cancelled" | "interrupted";

/** So many children of one session work at the same time. */
export const MAX_RUNNING_DELEGATIONS = 50;

type Kin = Pick<AgentSessionRecord, "id" | "parentSessionId" | "sourceDelegationId">;

/** The session with all that it delegated, children before their parents. Forks and branches are no children. */
export function deletionOrder(rootId: string, sessions: readonly Kin[]): string[] {
  const ids = new Set([rootId]);
  for (const id of ids) {
    for (const other of sessions) if (other.parentSessionId === id && other.sourceDelegationId) ids.add(other.id);
  }
  return [...ids].reverse();
}
