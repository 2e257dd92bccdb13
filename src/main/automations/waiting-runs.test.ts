/*
 * Drives a real index, service, runner and scheduler on a faked clock, with sessions, runs and
 * channels stubbed. `open()` joins them in a ring: the scheduler's looks call the runner, and a
 * change reported by the service makes the scheduler look again. The tests flip the stubs and move
 * the clock from 08:59, a minute before the daily run falls due.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AutomationTrigger } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { removeFolder } from "../../../tools/testing/remove-folder";
import type { AutomationsPorts } from ".";
import { openAutomationIndex } from "./index-file";
import { createAutomationRunner } from "./run";
import { createAutomationScheduler } from "./scheduler";
import { createAutomationService } from "./service";

const folder = mkdtempSync(join(tmpdir(), "riziro-automations-"));
const start = new Date(2026, 4, 6, 8, 59).getTime();
const workspace = { id: "w", slug: "w", name: "w" };
const session = { id: "s", workspaceId: "w", channelId: "c", modelId: "m" };
const channel = { enabled: true, provider: "anthropic-compatible", models: [{ id: "m", enabled: true }] };

beforeEach(() => {
  vi.useFakeTimers({ now: start });
  vi.spyOn(console, "info").mockImplementation(() => {});
});
// Real timers return first: a wait inside the removal would stand still on the faked clock.
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  await removeFolder(folder);
});

function open() {
  // `scheduler` is set further down, so nothing may call this before then. Until `start()`,
  // `renew()` does nothing.
  const changed = vi.fn(() => scheduler.renew());
  const service = createAutomationService({
    index: openAutomationIndex(join(folder, "automations.json")),
    presetReferenceForAutomation: () => undefined,
    assertValidBoundAutomation: () => {},
    validatePresetReference: () => {},
    changed,
  });
  const isRunning = vi.fn(() => false);
  const getSession = vi.fn((): typeof session | undefined => session);
  const runUnattended = vi.fn(async () => {
    await new Promise((resolve) => setTimeout(resolve, 5 * 60_000));
    return { status: "completed" };
  });
  const runner = createAutomationRunner({
    service,
    sessions: { getWorkspace: () => workspace, getSession },
    runs: { isRunning, runUnattended, findRunByTrigger: () => undefined },
    presets: { referenceFor: () => undefined },
    findChannel: () => channel,
    notifyTargets: async () => {},
  } as unknown as AutomationsPorts & { service: typeof service });
  const scheduler = createAutomationScheduler({ service, presence: { onPower: () => () => {} }, run: runner.run });
  const place = { channelId: "c", workspaceId: "w", boundSessionId: "s" };
  const automation = service.createAutomation({
    ...{ name: "日报", prompt: "写日报", scheduleType: "daily", timeOfDay: "09:00", ...place },
  });
  scheduler.start();
  const history = () => service.getAutomation(automation.id)!.runHistory;
  const states = () =>
    service.getAutomation(automation.id)!.pendingTriggers!.map((one: AutomationTrigger) => one.status);
  return { automation, changed, getSession, isRunning, runner, runUnattended, history, states, scheduler };
}

test("a due run that cannot begin waits quietly, and begins once it can", async () => {
  const { changed, getSession, runUnattended, states, scheduler } = open();
  getSession.mockReturnValue(undefined);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(states()).toEqual(["blocked"]);
  // Ten minutes hold about twenty looks at the blocked run. If one of them reported a change,
  // `renew()` would set the next look to 0 ms, and looks would chase each other without a pause.
  changed.mockClear();
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(changed).not.toHaveBeenCalled();
  getSession.mockReturnValue(session);
  // At least two looks fall into this minute. The run takes five, so a second start beside it
  // would be counted too.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(runUnattended).toHaveBeenCalledTimes(1);
  scheduler.stop();
});

test("a run that was asked for waits for its session, and takes no due time's place", async () => {
  const { automation, isRunning, runner, runUnattended, history, scheduler } = open();
  isRunning.mockReturnValue(true);
  await runner.run(automation, true);
  expect(runUnattended).not.toHaveBeenCalled();
  // The next look comes by 8:59:30, so the run ends by 9:04:30, with nine o'clock in between. Even
  // if the due run starts only after that, it is over by about 9:10, before the clock stops at
  // 9:11.
  isRunning.mockReturnValue(false);
  // It begins before nine and ends after it.
  await vi.advanceTimersByTimeAsync(12 * 60_000);
  expect(history()).toHaveLength(2);
  // The next due time is tomorrow, so a third run within this hour would be a repeat.
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(runUnattended).toHaveBeenCalledTimes(2);
  scheduler.stop();
});
