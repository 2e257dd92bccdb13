/*
 * Runs createCoreRuns with a real run stream on an in-memory desktop, and checks what reaches the
 * window and what the runs then say about a session. A helper sets all this up anew for each test;
 * the tests feed in payloads or a snapshot and read the envelopes that the window's page has
 * received. The order of these envelopes is part of what is checked, because a session becomes
 * free with the last of them.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import type { CoreSnapshot } from "@riziro/shared/core";
import type { AgentStreamEnvelope, PermissionRequest, RunInitiator } from "@riziro/shared/messages";
import { expect, test, vi } from "vitest";
import { createRunStream } from "../../../agents/runs/stream";
import { createCoreRuns } from "./runs";

async function openRuns() {
  const desktop = createMemoryDesktop();
  const window = await desktop.windows.open({ address: "app:///" });
  // The stream asks isActive about a session, and the answer comes from the runs' own map, so the
  // stream can be made only from within createCoreRuns.
  const runs = createCoreRuns((isActive) =>
    createRunStream({
      isActive,
      bindingLogPath: "/dev/null",
      contextUsage: { observe() {}, windowOf: () => undefined },
      windows: {
        sendToAll: desktop.messages.sendToAll,
        sendToOthers: desktop.messages.sendToOthers,
        has: () => true,
        primary: () => window,
        showing: () => [window],
      },
    }),
  );
  /** What the window has heard since. */
  const heard = (before = 0) =>
    window.page
      .received("agent:stream:event")
      .slice(before)
      .map(([envelope]) => envelope);
  // The run's id follows from the session's: "s" runs as "of s". The snapshot in the last test
  // builds its ids the same way, and so can name runs begun here.
  const start = (sessionId: string, initiator?: RunInitiator) =>
    runs.hear(sessionId, {
      kind: "riziro_event",
      event: {
        type: "external_run_started",
        source: "bridge",
        sessionId,
        runId: `of ${sessionId}`,
        startedAt: 1,
        ...(initiator && { initiator }),
      },
    });
  return { window, runs, start, heard };
}

/**
 * The two close names differ: run_completed is an event inside a riziro_event, run_complete a
 * payload kind of its own that the runs add after it.
 */
const inWords = ({ sessionId, payload }: AgentStreamEnvelope) =>
  `${sessionId}: ${payload.kind === "riziro_event" ? payload.event.type : payload.kind}`;

test("a run of which a Core says only that it has failed leaves its session free", async () => {
  const { runs, start, heard } = await openRuns();
  vi.useFakeTimers();
  start("s");
  runs.hear("s", { kind: "run_error", error: "余额不足" });
  // Two waits of 10 seconds fit in exactly: the first supplies the missing run_completed, which
  // starts the second, and that supplies run_idle.
  vi.advanceTimersByTime(20_000);
  vi.useRealTimers();
  expect(heard().map(inWords)).toEqual([
    "s: external_run_started",
    "s: run_error",
    "s: run_completed",
    "s: run_complete",
    "s: run_idle",
  ]);
  expect(runs.isRunning("s")).toBe(false);
});

test("what another desktop asks of the Core after ours was refused is not ours", async () => {
  const { window, runs, start } = await openRuns();
  await runs.askedBy(window, "ours", async () => start("ours"));
  // The refusal takes the noted asker away again. Were it left, the next run to begin in "theirs"
  // would count as asked here.
  await expect(runs.askedBy(window, "theirs", () => Promise.reject(new Error("busy")))).rejects.toThrow("busy");
  start("theirs");
  expect(["ours", "theirs"].map(runs.isAskedHere)).toEqual([true, false]);
  // The goal goes on for whoever has set it, until somebody else says something there.
  for (const [initiator, isOurs] of [
    ["goal", true],
    ["user", false],
    ["goal", false],
  ] as const) {
    // The end of a turn changes "now" to "before", and only from "before" can a new initiator take
    // the session away.
    runs.hear("ours", { kind: "riziro_event", event: { type: "run_idle", sessionId: "ours" } });
    start("ours", initiator);
    expect(runs.isAskedHere("ours")).toBe(isOurs);
  }
});

test("after too much was missed, runs and requests stand as the Core says", async () => {
  const { runs, start, heard: heardSince } = await openRuns();
  const request = (sessionId: string, requestId: string) => ({ sessionId, requestId }) as PermissionRequest;
  ["ended", "lost", "goes on", "begun anew"].forEach((id) => start(id));
  for (const [sessionId, requestId] of [
    ["lost", "old"],
    ["goes on", "kept"],
  ] as const) {
    const event = { type: "permission_request" as const, request: request(sessionId, requestId) };
    runs.hear(sessionId, { kind: "riziro_event", event });
  }
  const before = heardSince().length;

  const run = (sessionRef: string, status: CoreSnapshot["runs"][number]["status"]) => ({
    id: `of ${sessionRef}`,
    sessionRef,
    status,
    createdAt: 1,
  });
  // "ended" is listed as completed, "lost" is not known at all, and "begun anew" has a successor
  // with another id, so all three old runs are closed first. Then the active runs not yet known
  // begin, and at last the requests are matched: "old" is settled, "asked" is told, and "kept" is
  // not repeated.
  runs.restore({
    cursor: "a:1",
    runs: [
      run("ended", "completed"),
      run("goes on", "running"),
      run("new", "waiting"),
      { ...run("begun anew", "running"), id: "next" },
    ],
    pending: [
      { sessionId: "goes on", permissions: [request("goes on", "kept")], askUsers: [], exitPlans: [] },
      { sessionId: "new", permissions: [request("new", "asked")], askUsers: [], exitPlans: [] },
    ],
  });
  const heard = heardSince(before);
  expect(heard.map(inWords)).toEqual([
    "ended: run_completed",
    "ended: run_complete",
    "ended: run_idle",
    "lost: run_completed",
    "lost: run_complete",
    "lost: run_idle",
    "begun anew: run_completed",
    "begun anew: run_complete",
    "begun anew: run_idle",
    "new: external_run_started",
    "begun anew: external_run_started",
    "lost: permission_resolved",
    "new: permission_request",
  ]);
  const ends = heard.flatMap(({ payload }) => (payload.kind === "run_complete" ? [payload.completion] : []));
  // A run that the snapshot does not name counts as failed, unless its session has a later run:
  // then it must have ended, and counts as completed.
  expect(ends.map((end) => [end.runId, end.outcomeStatus])).toEqual([
    ["of ended", "completed"],
    ["of lost", "failed"],
    ["of begun anew", "completed"],
  ]);
  expect(runs.isRunning("begun anew", "next")).toBe(true);
  expect([runs.isRunning("goes on", "of goes on"), runs.isRunning("ended", "of ended")]).toEqual([true, false]);
});
