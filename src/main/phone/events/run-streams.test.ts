/*
 * Takes three sessions through one set of run streams, with a clock and event numbers that the
 * test moves itself. Each step builds on the state the one before has left.
 */
import { expect, test } from "vitest";
import type { EventRole } from "./ring";
import { createRunStreams } from "./run-streams";

test("a run's events are kept until a minute after its end, those that ended first go first", () => {
  let now = 0;
  let lastId = 0;
  const streams = createRunStreams({ maxSessions: 2, maxRecordsPerSession: 3, now: () => now });
  const tell = (sessionId: string, role: EventRole) =>
    streams.observe({ sessionId, role, eventId: ++lastId, frame: "", createdAt: now });
  const all = () => streams.replayFor("phone", [], 0);

  // The first terminal event ends the run, so events 3 and 4 are refused.
  expect([tell("a", "part"), tell("a", "terminal"), tell("a", "terminal"), tell("a", "beside")]).toEqual([
    ...[true, true, false, false],
  ]);
  expect(all().sessions).toEqual([
    { sessionId: "a", active: false, hasTerminalEvent: true, latestEventId: 2, eventCount: 2 },
  ]);
  tell("b", "part");
  tell("c", "part");
  // There is room for two: c pushes out a, which has ended, while b is still active.
  expect(all().sessions.map(({ sessionId }) => sessionId)).toEqual(["b", "c"]);

  streams.bindClient("phone", "c");
  expect(all().records.map(({ eventId }) => eventId)).toEqual([6]);
  // Events 7 to 9 make four together with 6, one more than is kept, so a replay would have a gap.
  for (let times = 0; times < 3; times++) tell("c", "part");
  expect(all()).toMatchObject({ requiresSnapshot: true, records: [] });
  tell("c", "completion");
  now = 60_001;
  expect(all().sessions).toEqual([]);
});
