import type { AgentSessionRecord, AgentSessionRuntimeState } from "@riziro/shared/sessions";

/** A session as the index keeps it: its record and what its engine needs to go on with it. */
export type StoredAgentSession = AgentSessionRecord &
  AgentSessionRuntimeState & {
    /** Where its log lies: in the application's folder, or in its project's. */
    storageLayout?: "managed" | "project";
  };

export interface AgentSessionIndex {
  version?: number;
  sessions: StoredAgentSession[];
}

export const emptySessionIndex = (): AgentSessionIndex => ({ version: 1, sessions: [] });

/** Records are carried through as they are; only what the list itself stands on is checked. */
export function isValidSessionIndex(value: unknown): value is AgentSessionIndex {
  if (typeof value !== "object" || value === null) return false;
  const { version, sessions } = value as { version?: unknown; sessions?: unknown };
  if (version !== undefined && !Number.isFinite(version)) return false;
  if (!Array.isArray(sessions)) return false;
  const ids = sessions.map((session: { id?: unknown } | null) => session?.id);
  return ids.every((id) => typeof id === "string" && id.trim() !== "") && new Set(ids).size === ids.length;
}
