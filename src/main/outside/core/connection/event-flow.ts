import type { NumberedEvent } from "@riziro/shared/core";

/**
 * The events of a Core in their order, each once. While the missed ones are fetched, the live ones wait: none passes an
 * older one.
 */
interface EventFlow {
  /** The last event that was delivered. */
  readonly cursor: string | undefined;
  take(event: NumberedEvent): void;
  hold(): void;
  /** `cursor` when all up to it is known otherwise, and `latest` when there was nothing to hear yet. */
  release(cursor?: string, latest?: string): void;
}

export function createEventFlow(deliver: (event: NumberedEvent) => void): EventFlow {
  let cursor: string | undefined;
  let held: NumberedEvent[] | undefined;

  function pass(event: NumberedEvent): void {
    if (typeof event.eventId === "string") {
      const [now, last] = [eventPosition(event.eventId), eventPosition(cursor)];
      // Another name means that the Core counts anew.
      if (now.run === last.run && now.number <= last.number) return;
      cursor = event.eventId;
    }
    try {
      deliver(event);
    } catch (error) {
      // Another version may tell what nobody here understands. What comes after it is heard all the same.
      console.warn("[Core] 无法理解的事件:", event.kind, error);
    }
  }

  return {
    get cursor() {
      return cursor;
    },
    take: (event) => (held ? void held.push(event) : pass(event)),
    hold: () => void (held ??= []),
    release(known, latest) {
      cursor = known ?? cursor;
      const waiting = held ?? [];
      held = undefined;
      waiting.sort((a, b) => eventPosition(a.eventId).number - eventPosition(b.eventId).number).forEach(pass);
      cursor ??= latest;
    },
  };
}

function eventPosition(eventId = ""): { run: string; number: number } {
  const colon = eventId.lastIndexOf(":");
  return { run: eventId.slice(0, colon + 1), number: Number(eventId.slice(colon + 1)) || 0 };
}
