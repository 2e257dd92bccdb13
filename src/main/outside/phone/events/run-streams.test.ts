/*
 * Takes one store of runs through its limits in a single test. Each stage builds on the ids and
 * sessions that the one before has left, so their order matters.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { EventRole } from "./event-role";
import { createRunStreams, MOST_RECORDS, MOST_SESSIONS } from "./run-streams";

test("a run's events are kept until a minute after its end, those that ended first go first", () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  let lastId = 0;
  const streams = createRunStreams();
  const tell = (sessionId: string, role: EventRole) =>
    streams.observe({ sessionId, role, eventId: ++lastId, frame: "", createdAt: 0 });
  const all = () => streams.replayFor("phone", [], 0);

  // Events 1 and 2 count; the second terminal and the title-like event after the end add nothing.
  for (const role of ["part", "terminal", "terminal", "beside"] as const) tell("a", role);
  expect(all().sessions).toEqual([
    { sessionId: "a", active: false, hasTerminalEvent: true, latestEventId: 2, eventCount: 2 },
  ]);
  for (let id = 0; id < MOST_SESSIONS; id++) tell(`${id}`, "part");
  expect(all().sessions.map(({ sessionId }) => sessionId)).toEqual(
    Array.from({ length: MOST_SESSIONS }, (_, id) => `${id}`),
  );

  streams.bindClient("phone", "1");
  // Session "0" got event 5, so "1" got 6.
  expect(all().records.map(({ eventId }) => eventId)).toEqual([6]);
  // Together with event 6 this is one more than `MOST_RECORDS`.
  for (let times = 0; times < MOST_RECORDS; times++) tell("1", "part");
  expect(all()).toMatchObject({ requiresSnapshot: true, records: [] });
  tell("1", "completion");
  // The run ended at time 0, as the clock has stood still until here.
  vi.setSystemTime(60_001);
  expect(all().sessions).toEqual([]);
});
