/**
 * What agents tell, for phones, whose lines break often: each event has a number, and a phone that comes back says which
 * one it has seen last. Until then it only listens in, so that it hears everything once and in order.
 */
import { randomUUID } from "node:crypto";
import type { AgentStreamPayload } from "@riziro/shared/messages";
import type { EventSpan, ReplaySummary, StreamSnapshot } from "@riziro/shared/phone";
import { eventFrame } from "./event-frame";
import { roleOf } from "./event-role";
import { createHeldPartials } from "./held-partials";
import { createEventRing, type EventRecord } from "./ring";
import { createRunStreams } from "./run-streams";

/** Who has not said by then what it missed gets what is new. */
const FALLBACK_MS = 5000;
const MOST_QUEUED = 2500;

interface EventReader {
  /** `instanceId` is the life of the service in which the phone has counted, when it says so. */
  resume(cursor: unknown, instanceId?: unknown): ReplaySummary;
  restore(sessionIds: unknown, since: unknown): RestoredStreams;
  /** The phone has named a session. */
  follow(sessionId: string): void;
  leave(): void;
}

interface RestoredStreams extends EventSpan {
  sessions: StreamSnapshot[];
  replayed: number;
  requiresSnapshot: boolean;
}

interface ReaderPorts {
  send(frame: string): void;
  /** The reader has listened for too long without saying what it has seen. */
  overflow(): void;
}

export type EventFeed = ReturnType<typeof createEventFeed>;

export function createEventFeed() {
  const ring = createEventRing();
  const streams = createRunStreams();
  const listeners = new Set<(record: EventRecord) => void>();
  const partials = createHeldPartials(pass);
  let instanceId: string = randomUUID();

  function pass(sessionId: string, payload: AgentStreamPayload): void {
    const record = ring.append(sessionId, roleOf(payload), (id) => eventFrame(id, sessionId, payload));
    streams.observe(record);
    for (const listener of listeners) listener(record);
  }

  function connect({ send, overflow }: ReaderPorts): EventReader {
    const client = randomUUID();
    let queue: EventRecord[] | undefined = [];
    let lastSent = 0;
    /** The phone has heard all that came after this event. */
    let coveredAfter = ring.lastId();
    const fallback = setTimeout(() => goLive([]), FALLBACK_MS).unref();

    function sendOne(record: EventRecord): void {
      lastSent = record.eventId;
      send(record.frame);
    }
    function hear(record: EventRecord): void {
      if (!queue) return sendOne(record);
      queue.push(record);
      if (queue.length > MOST_QUEUED) overflow();
    }
    /** What was missed and what has come meanwhile overlap. */
    function goLive(missed: readonly EventRecord[]): void {
      clearTimeout(fallback);
      const all = new Map([...missed, ...(queue ?? [])].map((record) => [record.eventId, record]));
      queue = undefined;
      for (const record of [...all.values()].sort((a, b) => a.eventId - b.eventId)) {
        if (record.eventId > lastSent) sendOne(record);
      }
    }
    listeners.add(hear);

    return {
      resume(given, countedIn) {
        const isOfEarlierLife = typeof countedIn === "string" && countedIn !== instanceId;
        const cursor = isOfEarlierLife || (given !== null && typeof given !== "number") ? -1 : given;
        if (!queue) {
          const requiresSnapshot = cursor !== null && (cursor < coveredAfter || cursor > ring.lastId());
          return { fromEventId: null, toEventId: lastSent || null, requiresSnapshot, ...ring.span() };
        }
        const { records, ...summary } = ring.replayAfter(cursor);
        if (summary.requiresSnapshot) {
          // The phone reads the sessions after this answer, and so what these events told.
          queue = [];
          coveredAfter = ring.lastId();
        } else if (cursor !== null) coveredAfter = cursor;
        goLive(records);
        return summary;
      },
      restore(given, sinceGiven) {
        const sessionIds = Array.isArray(given)
          ? given.filter((id): id is string => typeof id === "string" && id !== "")
          : [];
        for (const id of sessionIds) streams.bindClient(client, id);
        const since = Math.max(typeof sinceGiven === "number" ? sinceGiven : 0, lastSent);
        const { records, ...found } = streams.replayFor(client, sessionIds, since);
        if (found.requiresSnapshot) queue &&= [];
        goLive(records);
        return { ...found, replayed: records.length };
      },
      follow: (sessionId) => streams.bindClient(client, sessionId),
      leave() {
        clearTimeout(fallback);
        listeners.delete(hear);
        streams.unbindClient(client);
      },
    };
  }

  return {
    take(sessionId: string, payload: AgentStreamPayload): void {
      // Windows need these; `run_completed` tells phones the same.
      if (payload.kind === "run_complete" || payload.kind === "run_error") return;
      partials.take(sessionId, payload);
      // Nobody who restores a run wants one back that was taken back.
      if (payload.kind === "riziro_event" && payload.event.type === "history_rewritten")
        streams.clearSession(sessionId);
      if (payload.kind === "session_projection" && payload.operation === "delete") {
        streams.clearSession(payload.sessionId);
      }
    },
    connect,
    /** Hears every event, for a line that keeps no account of its own. */
    follow(listener: (frame: string) => void): () => void {
      const hear = ({ frame }: EventRecord) => listener(frame);
      listeners.add(hear);
      return () => void listeners.delete(hear);
    },
    span: ring.span,
    instanceId: () => instanceId,
    /** The service stops. The next life counts from 1 again, under another id. */
    clear(): void {
      partials.clear();
      ring.clear();
      streams.clear();
      instanceId = randomUUID();
    },
  };
}
