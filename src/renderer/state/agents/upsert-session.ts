import type { AgentSessionRecord } from "@riziro/shared/sessions";

/** Fields that a host sends always, as null when the session has none. */
type Sent = AgentSessionRecord & { schemaVersion?: 1 };

/**
 * Puts a session as the host has it now into the list, unless the list holds a newer one. What the host did not send
 * stays as it was.
 */
export function upsertAgentSessionMeta(
  list: readonly AgentSessionRecord[],
  { schemaVersion: _, ...sent }: Sent,
): AgentSessionRecord[] {
  const held = list.find(({ id }) => id === sent.id);
  if ((held?.revision ?? 0) > (sent.revision ?? 0)) return [...list];
  const present = Object.entries(sent).map(([key, value]) => [key, value ?? undefined]);
  const session: AgentSessionRecord = {
    ...held,
    ...(Object.fromEntries(present) as AgentSessionRecord),
    agentRuntimeLocked: sent.agentRuntimeLocked !== false,
  };
  return [session, ...list.filter((other) => other !== held)].sort((one, other) => other.updatedAt - one.updatedAt);
}
