/*
 * Checks how a Core's snapshot is reconciled with the runs and permission requests heard before
 * it. Events first start four runs and open two requests; `restore` then gets a snapshot that
 * agrees with only part of this. What the window receives from then on shows which differences are
 * told to pages, and in which order.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import type { CoreSnapshot } from "@riziro/shared/core";
import type { PermissionRequest } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { createRunStream } from "../runs/stream";
import { createCoreRuns } from "./runs";

test("after too much was missed, runs and requests stand as the Core says", async () => {
  const desktop = createMemoryDesktop();
  const window = await desktop.windows.open({ address: "app:///" });
  // The runs report through a real run stream into the memory window, so the assertions see the
  // same events that a page would.
  const runs = createCoreRuns((isActive) =>
    createRunStream({
      ...{ isActive, bindingLogPath: "/dev/null", contextUsage: { observe() {}, windowOf: () => undefined } },
      windows: {
        sendToAll: desktop.messages.sendToAll,
        has: () => true,
        primary: () => window,
        showing: () => [window],
      },
    }),
  );
  const start = (sessionId: string) =>
    runs.hear(sessionId, {
      kind: "riziro_event",
      event: { type: "external_run_started", source: "bridge", sessionId, runId: `of ${sessionId}`, startedAt: 1 },
    });
  const request = (sessionId: string, requestId: string) => ({ sessionId, requestId }) as PermissionRequest;
  // The ends expected below follow this order, without "goes on", whose run the snapshot still has
  // under the same id.
  ["ended", "lost", "goes on", "begun anew"].forEach(start);
  for (const [sessionId, requestId] of [
    ["lost", "old"],
    ["goes on", "kept"],
  ] as const) {
    const event = { type: "permission_request" as const, request: request(sessionId, requestId) };
    runs.hear(sessionId, { kind: "riziro_event", event });
  }
  // Counting what has arrived so far lets the slice below drop the starts and requests, leaving
  // only what `restore` causes.
  const before = window.page.received("agent:stream:event").length;

  const run = (sessionRef: string, status: CoreSnapshot["runs"][number]["status"]) => ({
    ...{ id: `of ${sessionRef}`, sessionRef, status, createdAt: 1 },
  });
  // Each session is a different case: "ended" has finished, "lost" is absent, "goes on" is
  // unchanged, "new" was never heard of, and "begun anew" runs under the id "next" instead of "of
  // begun anew".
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
  const heard = window.page
    .received("agent:stream:event")
    .slice(before)
    .map(([envelope]) => envelope);
  const told = heard.map(({ sessionId, payload }) => {
    const what = payload.kind === "riziro_event" ? payload.event.type : payload.kind;
    return `${sessionId}: ${what}`;
  });
  // Ends come first, then starts, then changes to requests. "begun anew" therefore closes its old
  // run before the next one opens, and "goes on" is silent because neither its run nor its request
  // "kept" has changed.
  expect(told).toEqual([
    ...["ended: run_completed", "ended: run_complete", "ended: run_idle"],
    ...["lost: run_completed", "lost: run_complete", "lost: run_idle"],
    ...["begun anew: run_completed", "begun anew: run_complete", "begun anew: run_idle"],
    ...["new: external_run_started", "begun anew: external_run_started"],
    ...["lost: permission_resolved", "new: permission_request"],
  ]);
  // A run whose session is missing from the snapshot counts as failed. The old run of "begun anew"
  // counts as completed, although the snapshot knows that session only by its next run.
  const ends = heard.flatMap(({ payload }) => (payload.kind === "run_complete" ? [payload.completion] : []));
  expect(ends.map((end) => [end.runId, end.outcomeStatus])).toEqual([
    ["of ended", "completed"],
    ["of lost", "failed"],
    ["of begun anew", "completed"],
  ]);
  expect(runs.isRunning("begun anew", "next")).toBe(true);
  expect([runs.isRunning("goes on", "of goes on"), runs.isRunning("ended", "of ended")]).toEqual([true, false]);
});
