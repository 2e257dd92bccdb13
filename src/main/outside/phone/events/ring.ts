/** The latest events of all sessions, numbered, so that a phone whose line broke can ask for what it has missed. */
import type { ReplaySummary } from "@riziro/shared/phone";
import type { EventRole } from "./event-role";

export interface EventRecord {
  eventId: number;
  sessionId: string;
  /** As it is sent: what it tells may change afterwards. */
  frame: string;
  createdAt: number;
  role: EventRole;
}

interface Replay extends ReplaySummary {
  records: EventRecord[];
}

/** What a phone that comes back can be sent at once. Whoever has missed more reads the sessions anew. */
export const MOST_REPLAYED_CHARACTERS = 8e6;

export const MOST_EVENTS = 2000;
export const LONGEST_AGE_MS = 600_000;

export function createEventRing() {
  let records: EventRecord[] = [];
  let characters = 0;
  let lastId = 0;

  function prune(now: number): void {
    let dropped = 0;
    const isTooMuch = ({ createdAt }: EventRecord) =>
      createdAt < now - LONGEST_AGE_MS ||
      records.length - dropped > MOST_EVENTS ||
      // A growing answer is sent whole again and again.
      characters > MOST_REPLAYED_CHARACTERS;
    while (dropped < records.length && isTooMuch(records[dropped]!)) characters -= records[dropped++]!.frame.length;
    if (dropped > 0) records = records.slice(dropped);
  }
  const span = () => ({
    oldestEventId: records[0]?.eventId ?? null,
    latestEventId: records.at(-1)?.eventId ?? null,
  });

  return {
    prune,
    span,
    /** Of the latest event that there has ever been; 0 before the first. */
    lastId: () => lastId,
    append(sessionId: string, role: EventRole, frameOf: (eventId: number) => string, now = Date.now()): EventRecord {
      const eventId = ++lastId;
      const record = { eventId, sessionId, role, frame: frameOf(eventId), createdAt: now };
      records.push(record);
      characters += record.frame.length;
      prune(now);
      return record;
    },
    /** `cursor` is the last event that the phone has seen; null when it has seen none and wants none. */
    replayAfter(cursor: number | null): Replay {
      const nothing = { records: [], fromEventId: null, toEventId: null, requiresSnapshot: false, ...span() };
      if (cursor === null) return nothing;
      const isCovered =
        Number.isSafeInteger(cursor) &&
        cursor >= 0 &&
        // No event of this life of the service has such a number, so the phone has seen another one.
        cursor <= lastId &&
        cursor >= (records[0]?.eventId ?? lastId + 1) - 1;
      if (!isCovered) {
        return { ...nothing, toEventId: cursor >= 0 ? cursor : null, requiresSnapshot: true };
      }
      const missed = records.filter(({ eventId }) => eventId > cursor);
      return {
        ...nothing,
        records: missed,
        fromEventId: missed[0]?.eventId ?? null,
        toEventId: missed.at(-1)?.eventId ?? cursor,
      };
    },
    clear(): void {
      records = [];
      characters = 0;
      lastId = 0;
    },
  };
}
