/*
 * Changes the list of session records one record at a time and holds no state beside the index it
 * is given. Creating, updating and restoring all end in put, which writes the whole list once;
 * removing writes a filtered copy. The list that was read is never altered in place.
 */
import { randomUUID } from "node:crypto";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import type { StoredAgentSession } from "./session-index";
import type { SessionIndexStore } from "./session-index-store";

/**
 * Changes of single records. Each reads, changes and writes the list at once, so none meets another's half-done one,
 * and a failed write leaves no trace in memory either.
 */
export interface SessionMetadataStore {
  create(input: NewSession): StoredAgentSession;
  update(id: string, patch: Partial<StoredAgentSession>): StoredAgentSession;
  /** Gives a session the values of this record again, or puts it back when it is gone. */
  restore(record: StoredAgentSession): StoredAgentSession;
  remove(id: string): StoredAgentSession | undefined;
}

export type NewSession = Pick<StoredAgentSession, "title"> &
  Partial<Pick<StoredAgentSession, "channelId" | "workspaceId" | "modelId" | "agentRuntime" | "draft">>;

export function createSessionMetadataStore({ index }: { index: SessionIndexStore }): SessionMetadataStore {
  function put(session: StoredAgentSession): StoredAgentSession {
    const stored = index.read();
    const isNew = !stored.sessions.some(({ id }) => id === session.id);
    // A known record keeps its place in the list; only an unknown id goes to the end.
    const sessions = stored.sessions.map((other) => (other.id === session.id ? session : other));
    index.write({ ...stored, sessions: isNew ? [...sessions, session] : sessions });
    return session;
  }

  return {
    create({ title, channelId, workspaceId, modelId, agentRuntime, draft }) {
      const now = Date.now();
      return put({
        id: randomUUID(),
        title,
        ...(channelId && { channelId }),
        ...(workspaceId && { workspaceId }),
        ...(modelId && { modelId }),
        agentRuntime: normalizeAgentRuntime(agentRuntime),
        agentRuntimeLocked: false,
        ...(draft && { draft }),
        createdAt: now,
        updatedAt: now,
      });
    },

    update(id, patch) {
      const session = index.get(id);
      if (!session) throw new Error(`Agent 会话不存在: ${id}`);
      // The order of the spreads matters: whatever the patch says, the id stays, the revision
      // grows by one (none becomes 1, 4 becomes 5) and the time is now. A key that the patch holds
      // as undefined still overwrites the old value, except for the runtime, which falls back to
      // the session's own.
      return put({
        ...session,
        ...patch,
        id,
        agentRuntime: normalizeAgentRuntime(patch.agentRuntime ?? session.agentRuntime),
        revision: (session.revision ?? 0) + 1,
        updatedAt: Date.now(),
      });
    },

    // Fields that only the present record has survive. Unlike update, this neither raises the
    // revision nor sets a new time.
    restore: (record) => put({ ...index.get(record.id), ...record }),

    remove(id) {
      const stored = index.read();
      const session = stored.sessions.find((other) => other.id === id);
      if (session) index.write({ ...stored, sessions: stored.sessions.filter((other) => other !== session) });
      return session;
    },
  };
}
