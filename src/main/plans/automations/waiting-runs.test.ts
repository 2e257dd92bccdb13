/*
 * Drives the real service, runner and scheduler together on a fake clock, with sessions, channels
 * and agent runs replaced by mocks. Time passes only where a test advances or sets it, so the
 * order of advancing, changing a mock and checking is the scenario itself. `open` builds a host
 * with one automation and starts its scheduler; the tests then read the outcome from the run
 * history, the pending triggers and the calls to `runUnattended`. The automations are kept in an
 * index file in a temporary folder, which lets a second host continue where a first one stopped.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { AutomationCreateInput, AutomationTrigger, RunCompletion } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import type { AutomationsPorts } from ".";
import type { UnattendedOutcome } from "../../agents/runs";
import { openAutomationIndex, readAutomationIndex, triesAgainAt } from "./index-file";
import { createAutomationRunner } from "./run";
import { createAutomationScheduler } from "./scheduler";
import { createAutomationService } from "./service";

/**
 * Made once for the whole module but removed after each test, so no test finds the automations of
 * the one before.
 */
const folder = mkdtempSync(join(tmpdir(), "riziro-automations-"));
/**
 * Months count from zero: this is Wednesday, 6 May 2026, 08:59 local time, one minute before the
 * daily automation is due.
 */
const start = new Date(2026, 4, 6, 8, 59).getTime();
const workspace = { id: "w", slug: "w", name: "w" };
const session = { id: "s", workspaceId: "w", channelId: "c", modelId: "m" };
const channel = { enabled: true, provider: "anthropic-compatible", models: [{ id: "m", enabled: true }] };

const networkError = { type: "assistant", _errorCode: "network_error" };

beforeEach(() => {
  vi.useFakeTimers({ now: start });
  vi.spyOn(console, "info").mockImplementation(() => {});
});
afterEach(async () => {
  // Real timers return before the folder is removed; with the fake ones, any delay awaited there
  // would never end, as nobody advances the clock any more.
  vi.useRealTimers();
  vi.restoreAllMocks();
  await removeFolder(folder);
});

/**
 * Builds a host around the shared index file. `schedule` applies to every automation that its
 * `create` makes, and `given` overrides it for a single one. The automation exists before the
 * scheduler starts.
 */
function open(schedule: Partial<AutomationCreateInput> = {}) {
  // Names `scheduler` before it is declared. That works because the service calls this only once
  // something changes, and the first `create` comes after the scheduler has been built.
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
  const tellPerson = vi.fn();
  const reportRun = vi.fn(async () => {});
  const whyUnreachable = vi.fn(async (): Promise<string | undefined> => undefined);
  const childrenEnded = vi.fn(async () => {});
  // By default a run takes five minutes of fake time and succeeds, so what begins at 09:00 ends at
  // 09:05. Several tests count on this length to have due times fall into a run.
  const runUnattended = vi.fn(async (_: { triggerId: string; internalPrompt: string }): Promise<UnattendedOutcome> => {
    await new Promise((resolve) => setTimeout(resolve, 5 * 60_000));
    return { status: "completed" };
  });
  const getWorkspace = vi.fn((): typeof workspace & { rootPath?: string } => workspace);
  const runner = createAutomationRunner({
    service,
    sessions: {
      getWorkspace,
      getSession,
      isBeingDeleted: () => false,
      updateSession: () => {},
      createSession: () => ({ id: crypto.randomUUID() }),
    },
    runs: { isReady: () => !isRunning(), runUnattended, findRunByTrigger: () => undefined },
    presets: { referenceFor: () => undefined },
    findChannel: () => channel,
    whyUnreachable,
    childrenEnded,
    reportRun,
    tellPerson,
  } as unknown as AutomationsPorts & { service: typeof service });
  const waitsForPerson = vi.fn((_id: string) => false);
  const scheduler = createAutomationScheduler({
    service,
    presence: { onPower: () => () => {} },
    run: runner.run,
    waitsForPerson,
  });
  const create = (given: Partial<AutomationCreateInput> = {}) =>
    service.createAutomation({
      name: "日报",
      prompt: "写日报",
      scheduleType: "daily",
      timeOfDay: "09:00",
      channelId: "c",
      workspaceId: "w",
      boundSessionId: "s",
      ...schedule,
      ...given,
    });
  const automation = create();
  scheduler.start();
  // Reads through the service at each call, so a test sees the present state and not the
  // automation as it was created.
  const history = () => service.getAutomation(automation.id)!.runHistory;
  const states = () =>
    service.getAutomation(automation.id)!.pendingTriggers!.map((one: AutomationTrigger) => one.status);
  return {
    automation,
    changed,
    childrenEnded,
    create,
    getSession,
    getWorkspace,
    isRunning,
    reportRun,
    runner,
    runUnattended,
    history,
    states,
    scheduler,
    service,
    tellPerson,
    waitsForPerson,
    whyUnreachable,
  };
}

test("a due run that cannot begin waits quietly, and begins once it can", async () => {
  const { changed, getSession, runUnattended, states, scheduler, tellPerson } = open();
  getSession.mockReturnValue(undefined);
  // The clock reaches 09:00 and the bound session is missing.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(states()).toEqual(["blocked"]);
  changed.mockClear();
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  // Ten more minutes of waiting must neither report a change nor tell the person a second time.
  expect(changed).not.toHaveBeenCalled();
  expect(tellPerson).toHaveBeenCalledTimes(1);
  getSession.mockReturnValue(session);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(runUnattended).toHaveBeenCalledTimes(1);
  scheduler.stop();
});

test("a run that was asked for waits for its session, and takes no due time's place", async () => {
  const { automation, isRunning, runner, runUnattended, history, scheduler } = open();
  isRunning.mockReturnValue(true);
  // `true` marks a run that was asked for. The call resolves although nothing has begun: the run
  // waits until the session is free.
  await runner.run(automation, true);
  expect(runUnattended).not.toHaveBeenCalled();
  isRunning.mockReturnValue(false);
  // The run begins before nine and ends after it.
  await vi.advanceTimersByTimeAsync(12 * 60_000);
  // The requested run begins before 09:00 and lasts beyond it, so the daily one has to follow it.
  // By 09:11 both are over, and the next hour must bring no third.
  expect(history()).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(runUnattended).toHaveBeenCalledTimes(2);
  scheduler.stop();
});

/** Every due time that was run, as a wall time. */
const ranAt = ({ runUnattended }: Pick<ReturnType<typeof open>, "runUnattended">) =>
  runUnattended.mock.calls.map(([{ triggerId }]) => {
    // A trigger id ends with its due time in milliseconds. The list therefore shows for when a run
    // was due, not when it began.
    const time = new Date(Number(triggerId.split(":").at(-1)));
    return `${time.getMonth() + 1}-${time.getDate()} ${time.toTimeString().slice(0, 5)}`;
  });

test("a machine that slept over due times catches up once, and one whose clock was ahead does not wait for that day", async () => {
  const host = open();
  // Moves the clock without firing timers, as sleep does. Three days' due times have passed by
  // noon on 9 May and the one of 6 May is still open; a single run makes up for them.
  vi.setSystemTime(new Date(2026, 4, 9, 12));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(ranAt(host)).toEqual(["5-6 09:00"]);
  // "Today" is that day.
  expect(host.runUnattended.mock.calls[0]![0].internalPrompt).toContain("原定于 2026-05-06 周三 09:00");
  await vi.advanceTimersByTimeAsync(22 * 3_600_000);
  expect(ranAt(host)).toEqual(["5-6 09:00", "5-10 09:00"]);

  // Far in the future, 11 May 09:00 also counts as past. Back at noon on 10 May, 46 hours lead to
  // 10:00 on 12 May. A next time still reckoned from 2031 would leave the run of 12 May out, and
  // running 11 May again would show as a third entry.
  vi.setSystemTime(new Date(2031, 0, 1, 12));
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  vi.setSystemTime(new Date(2026, 4, 10, 12));
  await vi.advanceTimersByTimeAsync(46 * 3_600_000);
  expect(ranAt(host).slice(2)).toEqual(["5-11 09:00", "5-12 09:00"]);
  host.scheduler.stop();
});

test("what begins only after midnight knows the evening for which it was due", async () => {
  const { isRunning, runUnattended, scheduler } = open({ timeOfDay: "23:59" });
  isRunning.mockReturnValue(true);
  // From 08:59 this leads to 00:01 on 7 May, with the session busy all the while. The run begins
  // within the next minute, and its prompt must still name the evening before.
  await vi.advanceTimersByTimeAsync(15 * 3_600_000 + 2 * 60_000);
  isRunning.mockReturnValue(false);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(runUnattended.mock.calls[0]![0].internalPrompt).toContain("原定于 2026-05-06 周三 23:59");
  scheduler.stop();
});

test("a time that comes while the one before still runs is made up for, once", async () => {
  const host = open({ timeOfDay: ["09:00", "09:02", "09:04", "09:30"] });
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  // The first run lasts until 09:05, so 09:02 and 09:04 both pass meanwhile. One run, under the
  // earlier time, stands for the two; 09:30 comes when nothing runs and keeps its own.
  expect(ranAt(host)).toEqual(["5-6 09:00", "5-6 09:02", "5-6 09:30"]);
  host.scheduler.stop();
});

test("a clock that is set back over a due time does not run it twice", async () => {
  const host = open();
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  // The run of 09:00 is already over when the clock goes back to 08:55. The 25 hours then pass
  // 09:00 twice, on 6 and 7 May, but only the second may add a run.
  vi.setSystemTime(new Date(2026, 4, 6, 8, 55));
  await vi.advanceTimersByTimeAsync(25 * 3_600_000);
  expect(ranAt(host)).toEqual(["5-6 09:00", "5-7 09:00"]);
  host.scheduler.stop();
});

test("many that are due at once run some at a time, each once, also while some wait for the person", async () => {
  const host = open({ boundSessionId: "" });
  const { create, runUnattended, scheduler, service, waitsForPerson } = host;
  // Counts from one because `open` has already created the first: 50 in all.
  for (let count = 1; count < 50; count++) create();
  let atOnce = 0;
  let most = 0;
  const isAsking = (id: string) => id === host.automation.id;
  waitsForPerson.mockImplementation(isAsking);
  runUnattended.mockImplementation(async ({ triggerId }) => {
    // A trigger id begins with the id of its automation. The one that waits for the person runs
    // for 24 hours and is left out of `atOnce`, since it must not use up a place that the others
    // need.
    const isEndless = isAsking(triggerId.split(":")[0]!);
    if (!isEndless) most = Math.max(most, ++atOnce);
    await new Promise((resolve) => setTimeout(resolve, isEndless ? 24 * 3_600_000 : 1_000));
    if (!isEndless) atOnce--;
    return { status: "completed" };
  });
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(most).toBeLessThanOrEqual(6);
  expect(runUnattended).toHaveBeenCalledTimes(50);
  // The endless run has begun but not ended within the hour, so 49 of the 50 have a finished run.
  expect(service.listAutomations().filter(({ runCount }) => runCount === 1)).toHaveLength(49);
  scheduler.stop();
});

test("a morning without a network is made up for, and a service that does not answer switches nothing off", async () => {
  const { automation, history, reportRun, runUnattended, scheduler, service, states, whyUnreachable } = open();
  whyUnreachable.mockResolvedValue("网络无法到达 api.example.com");
  await vi.advanceTimersByTimeAsync(3 * 3_600_000);
  // By 11:59 the run of 09:00 is still waiting, and no agent was started in vain.
  expect([states(), runUnattended.mock.calls.length]).toEqual([["blocked"], 0]);
  expect(service.getAutomation(automation.id)!.dispatchBlockReason).toContain("恢复后会自动执行");

  // The network is there again, but breaks off once.
  whyUnreachable.mockResolvedValue(undefined);
  const messages = [{ type: "assistant", _errorCode: "network_error" }] as unknown as SDKMessage[];
  const cutOff: UnattendedOutcome = { status: "failed", error: "断了", completion: { messages } as RunCompletion };
  runUnattended.mockResolvedValueOnce(cutOff);
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  // The newest comes first: the try that was cut off, then the one that succeeded. Together they
  // give a single report, and both prompts keep the due time of 09:00.
  expect(history().map(({ status }) => status)).toEqual(["success", "error"]);
  expect(reportRun).toHaveBeenCalledTimes(1);
  for (const [{ internalPrompt }] of runUnattended.mock.calls) expect(internalPrompt).toContain("周三 09:00");

  runUnattended.mockResolvedValue(cutOff);
  await vi.advanceTimersByTimeAsync(4 * 24 * 3_600_000);
  // The four days hold four due times, 7 to 10 May. Each gets five tries, the first and four more,
  // which with the two calls before makes 22.
  expect(runUnattended).toHaveBeenCalledTimes(2 + 4 * 5);
  // Tries that failed for want of a network do not count as failures of the automation, which
  // would otherwise add up over these days.
  expect(service.getAutomation(automation.id)).toMatchObject({ active: true, consecutiveFailures: 0 });
  scheduler.stop();
});

test("what is deleted while its service is asked for does not begin", async () => {
  const { automation, runUnattended, scheduler, service, whyUnreachable } = open();
  // The answer takes ten seconds. At 65 seconds the clock stands at 09:00:05, so the deletion
  // falls between the question and its answer, and the runner has to notice it afterwards.
  whyUnreachable.mockImplementation(() => new Promise((resolve) => setTimeout(() => resolve(undefined), 10_000)));
  await vi.advanceTimersByTimeAsync(65_000);
  expect(whyUnreachable).toHaveBeenCalledTimes(1);
  service.deleteAutomation(automation.id);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(runUnattended).not.toHaveBeenCalled();
  scheduler.stop();
});

test("what is to be done once is tried again by the next host too, when the service did not answer", async () => {
  const once = (scheduledAt: number) => ({ scheduleType: "once", scheduledAt, timeOfDay: undefined }) as const;
  const host = open(once(start + 60_000));
  const messages = [{ type: "assistant", _errorCode: "network_error" }] as unknown as SDKMessage[];
  const completion = { messages } as RunCompletion;
  // Only the first run fails, and at once; the next host has its own mock, whose run succeeds
  // after five minutes.
  host.runUnattended.mockResolvedValueOnce({ status: "failed", error: "断了", completion });
  await vi.advanceTimersByTimeAsync(90_000);
  expect(host.history()).toMatchObject([{ status: "error" }]);
  // As a desktop reads it whose data a Core has: it stays awake until then.
  const again = triesAgainAt(readAutomationIndex(join(folder, "automations.json")), "s")!;
  expect(again - Date.now()).toBeLessThan(5 * 60_000);
  // Stopped before the next host opens the same file, or two schedulers would work on one
  // automation.
  host.scheduler.stop();
  // This host's own automation is due a year later, so whatever runs in the next ten minutes is
  // the one taken over from the index file.
  const next = open(once(start + 365 * 24 * 3_600_000));
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(next.service.getAutomation(host.automation.id)).toMatchObject({
    active: false,
    runHistory: [{ status: "success" }, { status: "error" }],
  });
  next.scheduler.stop();
});

test.each<[string, UnattendedOutcome]>([
  ["done", { status: "completed" }],
  [
    "cut off",
    { status: "failed", error: "断了", completion: { messages: [networkError] } as unknown as RunCompletion },
  ],
])("what is to be done once, and is postponed while it runs, runs again then: the first run is %s", async (_, end) => {
  const { automation, runUnattended, scheduler, service } = open({ scheduleType: "once", scheduledAt: start + 60_000 });
  const current = () => service.getAutomation(automation.id);
  runUnattended.mockImplementationOnce(async () => {
    // Moves the time to 09:59 while the run of 09:00 is still going. The end of that run must not
    // mark the automation as completed, nor overwrite the new time.
    service.updateAutomation({ id: automation.id, scheduledAt: start + 3_600_000 });
    return end;
  });
  await vi.advanceTimersByTimeAsync(50 * 60_000);
  // At 09:49 there is still one run, also in the case that was cut off: the new time replaces any
  // further try for the old one.
  expect(runUnattended).toHaveBeenCalledTimes(1);
  expect(current()).toMatchObject({ active: true, nextRunAt: start + 3_600_000 });
  await vi.advanceTimersByTimeAsync(24 * 3_600_000);
  expect(runUnattended).toHaveBeenCalledTimes(2);
  expect(current()).toMatchObject({ active: false, completedAt: expect.any(Number) });
  scheduler.stop();
});

test("who asks for a run that cannot begin hears why, and it does not come later; asked for twice, it runs once", async () => {
  const { automation, getSession, getWorkspace, isRunning, runner, runUnattended, scheduler, states, tellPerson } =
    open({ timeOfDay: "23:00" });
  const ask = () => runner.run(automation, true);
  getWorkspace.mockReturnValue({ ...workspace, rootPath: join(folder, "unplugged") });
  await expect(ask()).rejects.toThrow("项目路径不可用");
  getWorkspace.mockReturnValue(workspace);
  getSession.mockReturnValue(undefined);
  await expect(ask()).rejects.toThrow("目标会话不可用");
  // The caller has got the error, so nothing is left pending and the person is not told as well.
  expect([states(), tellPerson.mock.calls]).toEqual([[], []]);

  getSession.mockReturnValue(session);
  isRunning.mockReturnValue(true);
  // Both requests find the session busy. The second joins the waiting one instead of adding to it,
  // so one run follows once the session is free.
  await ask();
  await ask();
  isRunning.mockReturnValue(false);
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(runUnattended).toHaveBeenCalledTimes(1);

  // Nobody waits for an answer any more.
  isRunning.mockReturnValue(true);
  await ask();
  getSession.mockReturnValue(undefined);
  await vi.advanceTimersByTimeAsync(60_000);
  // The request was accepted and its caller has gone. When the session then disappears, the
  // request is dropped, and the person is told because no error can reach the caller.
  expect([states(), tellPerson.mock.calls.length]).toEqual([[], 1]);
  scheduler.stop();
});

test("what comes next by the schedule is no further try: it keeps no computer awake for a task that always fails", async () => {
  const { runUnattended, history, scheduler } = open({ scheduleType: "interval", intervalMinutes: 15 });
  const again = () => triesAgainAt(readAutomationIndex(join(folder, "automations.json")), "s");
  const failure = (code: string) =>
    ({
      status: "failed",
      error: code,
      completion: { messages: [{ type: "assistant", _errorCode: code }] as unknown as SDKMessage[] } as RunCompletion,
    }) satisfies UnattendedOutcome;
  runUnattended.mockResolvedValueOnce(failure("invalid_api_key")).mockResolvedValueOnce(failure("network_error"));
  await vi.advanceTimersByTimeAsync(16 * 60_000);
  // The run of 09:14 failed for its key. The next one is due at 09:29, yet that is the ordinary
  // schedule and must not be given as a further try.
  expect([history().length, again()]).toEqual([1, undefined]);
  await vi.advanceTimersByTimeAsync(15 * 60_000);
  // At 09:30 the second run has failed for the network, which is worth another try, so now there
  // is a time.
  expect([history().length, again()]).toEqual([2, expect.any(Number)]);
  scheduler.stop();
});

test("a run ends when those have ended to whom its agent has handed work", async () => {
  const { childrenEnded, history, scheduler } = open();
  childrenEnded.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 30 * 60_000)));
  await vi.advanceTimersByTimeAsync(30 * 60_000);
  // The agent itself is done at 09:05, but those it handed work to need until 09:35. At 09:29 the
  // run must not be in the history yet; at 09:39 it is.
  expect(history()).toEqual([]);
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(history()).toMatchObject([{ status: "success" }]);
  scheduler.stop();
});
