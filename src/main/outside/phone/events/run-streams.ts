/** What the current run of each session has told so far, for a phone that comes in the middle of it. */
import type { EventSpan, StreamSnapshot } from "@riziro/shared/phone";
import { MOST_REPLAYED_CHARACTERS, type EventRecord } from "./ring";

interface RunStream {
  sessionId: string;
  records: EventRecord[];
  characters: number;
  /** The number of its first event. */
  since: number;
  hasTerminalEvent: boolean;
  /** The stream's beginning is gone. */
  truncated: boolean;
  completedAt?: number | undefined;
}

const ENDED_KEPT_MS = 60_000;
export const MOST_SESSIONS = 64;
export const MOST_RECORDS = 2000;
const MOST_CHARACTERS = 4e6;

interface StreamReplay extends EventSpan {
  sessions: StreamSnapshot[];
  records: EventRecord[];
  requiresSnapshot: boolean;
}

export function createRunStreams() {
  const streams = new Map<string, RunStream>();
  /** By phone, the sessions that it has named. */
  const bindings = new Map<string, Set<string>>();

  function prune(): void {
    const oldest = Date.now() - ENDED_KEPT_MS;
    for (const [id, { completedAt = Infinity }] of streams) if (completedAt < oldest) streams.delete(id);
  }
  function keepWithinCap(): void {
    if (streams.size <= MOST_SESSIONS) return;
    const byEnd = [...streams.values()].sort(
      (a, b) => (a.completedAt ?? Infinity) - (b.completedAt ?? Infinity) || a.since - b.since,
    );
    for (const { sessionId } of byEnd.slice(0, streams.size - MOST_SESSIONS)) streams.delete(sessionId);
  }

  function chosen(client: string, sessionIds: readonly string[]): RunStream[] {
    prune();
    const named = sessionIds.length > 0 ? new Set(sessionIds) : bindings.get(client);
    return [...streams.values()]
      .filter(({ sessionId }) => !named?.size || named.has(sessionId))
      .sort((a, b) => a.since - b.since);
  }

  return {
    observe(record: EventRecord): void {
      const { role, sessionId, eventId, frame } = record;
      if (role === "beside") return;
      prune();
      const stream = streams.get(sessionId) ?? {
        sessionId,
        records: [],
        characters: 0,
        since: eventId,
        hasTerminalEvent: false,
        truncated: false,
      };
      // A second event can say once more that the run has ended.
      if (role === "terminal" && stream.hasTerminalEvent) return;
      stream.hasTerminalEvent = role === "terminal";
      stream.completedAt = role === "part" ? undefined : (stream.completedAt ?? Date.now());
      stream.records.push(record);
      stream.characters += frame.length;
      while (stream.records.length > MOST_RECORDS || stream.characters > MOST_CHARACTERS) {
        stream.characters -= stream.records.shift()!.frame.length;
        stream.truncated = true;
      }
      streams.set(sessionId, stream);
      keepWithinCap();
    },
    bindClient(client: string, sessionId: string): void {
      bindings.set(client, (bindings.get(client) ?? new Set()).add(sessionId));
    },
    unbindClient: (client: string) => void bindings.delete(client),
    replayFor(client: string, sessionIds: readonly string[], since: number): StreamReplay {
      const found = chosen(client, sessionIds);
      const all = found.flatMap(({ records }) => records).sort((a, b) => a.eventId - b.eventId);
      const length = found.reduce((sum, { characters }) => sum + characters, 0);
      const requiresSnapshot = length > MOST_REPLAYED_CHARACTERS || found.some(({ truncated }) => truncated);
      return {
        sessions: found.map(snapshotOf),
        records: requiresSnapshot ? [] : all.filter(({ eventId }) => eventId > since),
        requiresSnapshot,
        oldestEventId: all[0]?.eventId ?? null,
        latestEventId: all.at(-1)?.eventId ?? null,
      };
    },
    clearSession: (sessionId: string) => void streams.delete(sessionId),
    clear: () => streams.clear(),
  };
}

const snapshotOf = ({ sessionId, completedAt, hasTerminalEvent, records }: RunStream): StreamSnapshot => ({
  sessionId,
  active: completedAt === undefined,
  hasTerminalEvent,
  latestEventId: records.at(-1)?.eventId ?? null,
  eventCount: records.length,
});
