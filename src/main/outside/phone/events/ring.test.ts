/*
 * Checks where a replay may begin and when old events are dropped, by count, age and size. Times
 * are passed in where age matters, so no clock is faked.
 */
import { expect, test } from "vitest";
import { createEventRing, LONGEST_AGE_MS, MOST_EVENTS, MOST_REPLAYED_CHARACTERS } from "./ring";

const latest = MOST_EVENTS + 4;

function fullRing() {
  const ring = createEventRing();
  // `String` makes the id the frame, and the index is the time: event 1 is from time 0, event 2004
  // from 2003.
  for (let index = 0; index < latest; index++) ring.append("s", "part", String, index);
  return ring;
}

// Event 5 is the oldest left, so cursor 4 has missed nothing that is gone, while cursor 3 has
// missed event 4.
test.each([
  { cursor: null, from: null, to: null, snapshot: false },
  { cursor: 4, from: 5, to: latest, snapshot: false },
  { cursor: 3, from: null, to: 3, snapshot: true },
  { cursor: latest, from: null, to: latest, snapshot: false },
  // No such event has been told since the start: the phone speaks of another life of the service.
  { cursor: latest + 2, from: null, to: latest + 2, snapshot: true },
  { cursor: -1, from: null, to: null, snapshot: true },
])("when four events are gone a phone that has seen $cursor gets $from to $to", ({ cursor, from, to, snapshot }) => {
  expect(fullRing().replayAfter(cursor)).toMatchObject({
    fromEventId: from,
    toEventId: to,
    requiresSnapshot: snapshot,
    oldestEventId: 5,
    latestEventId: latest,
  });
});

test("what has grown too old or too large is gone, and whoever missed it is told", () => {
  const ring = fullRing();
  // The cutoff becomes 2004, just after the last event's 2003. In the empty ring only the latest
  // id still counts as covered.
  ring.prune(latest + LONGEST_AGE_MS);
  expect(ring.span()).toEqual({ oldestEventId: null, latestEventId: null });
  expect(ring.replayAfter(latest).requiresSnapshot).toBe(false);
  expect(ring.replayAfter(latest - 1).requiresSnapshot).toBe(true);
  const large = createEventRing();
  // Two frames make exactly 8e6 characters, which is allowed; the third makes 12e6, so event 1
  // goes.
  for (let index = 0; index < 3; index++) large.append("s", "part", () => "x".repeat(MOST_REPLAYED_CHARACTERS / 2));
  expect(large.span()).toEqual({ oldestEventId: 2, latestEventId: 3 });
});
