/*
 * Checks which events a ring still holds and whether a returning phone can catch up from them or
 * needs a snapshot. Events are numbered from 1, and a cursor is the number of the last one seen.
 */
import { expect, test } from "vitest";
import { createEventRing } from "./ring";

function ringWith(count: number, limits = {}) {
  const ring = createEventRing(limits);
  // The index doubles as the event's time in milliseconds, from which its age is counted.
  for (let index = 0; index < count; index++) ring.append("s", "part", String, index);
  return ring;
}

test.each([
  { cursor: null, from: null, to: null, snapshot: false },
  { cursor: 4, from: 5, to: 10, snapshot: false },
  { cursor: 3, from: null, to: 3, snapshot: true },
  { cursor: 10, from: null, to: 10, snapshot: false },
  // No such event has been told since the start: the phone speaks of another life of the service.
  { cursor: 12, from: null, to: 12, snapshot: true },
  { cursor: -1, from: null, to: null, snapshot: true },
])("of the events 5 to 10 a phone that has seen $cursor gets $from to $to", ({ cursor, from, to, snapshot }) => {
  // Six of ten leave 5 to 10: cursor 4 goes on at 5 without a gap, but cursor 3 has missed 4.
  expect(ringWith(10, { maxEvents: 6 }).replayAfter(cursor)).toMatchObject({
    fromEventId: from,
    toEventId: to,
    requiresSnapshot: snapshot,
    oldestEventId: 5,
    latestEventId: 10,
  });
});

test("what has grown too old or too large is gone, and whoever missed it is told", () => {
  const ring = ringWith(3, { maxAgeMs: 600_000 });
  ring.prune(700_000);
  expect(ring.span()).toEqual({ oldestEventId: null, latestEventId: null });
  // Though empty, the ring knows that 3 was the last number given out.
  expect(ring.replayAfter(3).requiresSnapshot).toBe(false);
  expect(ring.replayAfter(2).requiresSnapshot).toBe(true);
  const small = createEventRing({ maxCharacters: 10 });
  // Three frames make 15 characters; without the first they fit the 10 allowed.
  for (let index = 0; index < 3; index++) small.append("s", "part", () => "12345");
  expect(small.span()).toEqual({ oldestEventId: 2, latestEventId: 3 });
});
