/*
 * Feeds a burst of events into the hints on a fake clock and checks which are told at once and
 * which later.
 */
import type { CoreEvent } from "@riziro/shared/core";
import { expect, onTestFinished, test, vi } from "vitest";
import { createHints } from "./hints";

test("thousands of news that something is to be read again are told twice, and those that say more each", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const told: string[] = [];
  const hints = createHints();
  const hear = (event: CoreEvent) => hints("studio", event, () => told.push(event.kind));
  for (let count = 0; count < 1000; count++) hear({ kind: "workspace_event" });
  hear({ kind: "automation_event" });
  hear({ kind: "account_event" });
  hear({ kind: "account_event" });
  expect(told).toEqual(["workspace_event", "automation_event", "account_event", "account_event"]);
  vi.runAllTimers();
  // The 999 repeats become one late telling. That starts another wait, which has also run out by
  // now, so the next event is told at once.
  expect(told.slice(4)).toEqual(["workspace_event"]);
  hear({ kind: "workspace_event" });
  expect(told).toHaveLength(6);
});
