import type { AgentSessionRecord } from "./session-record";

type Kin = Pick<AgentSessionRecord, "id" | "parentSessionId" | "sourceDelegationId">;

/** The session with all that it delegated, children before their parents. Forks and branches are no children. */
export function deletionOrder(rootId: string, sessions: readonly Kin[]): string[] {
  const ids = new Set([rootId]);
  for (const id of ids) {
    for (const other of sessions) if (other.parentSessionId === id && other.sourceDelegationId) ids.add(other.id);
  }
  return [...ids].reverse();
}
