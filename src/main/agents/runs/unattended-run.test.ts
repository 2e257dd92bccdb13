/*
 * Plays unattended runs against stubbed ports under fake timers, so that hours pass at once. The
 * tests flip flags that the ports read back, advance the clock and check when the outcome arrives
 * or stop is called. The stubbed runs never settle, so whatever ends them has to come from the
 * timers.
 */
import { createWorkTime } from "@riziro/agent-core/run-limits";
import type { RunCompletion } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createUnattendedRuns } from "./unattended-run";

const MINUTE = 60_000;
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("what an agent leaves running without an end holds nobody up, and neither is it given up while the agent works", async () => {
  const answered = { backgroundTasksPending: true, endReason: "completed" } as RunCompletion;
  let isWaiting = false;
  const stop = vi.fn(async () => {});
  const runUnattended = createUnattendedRuns({
    runAgentHeadless: (_, { onComplete }) => {
      onComplete?.(answered);
      // The answer has been told, but the run itself stays open, so only the patience timer can
      // win the race.
      return new Promise(() => {});
    },
    findByTrigger: () => undefined,
    stop,
    isWaiting: () => isWaiting,
    waitsForPerson: () => false,
  });
  const ended = vi.fn();
  const request = { sessionId: "s", userMessage: "启动服务", triggerId: "t" } as Parameters<typeof runUnattended>[0];
  const time = createWorkTime(240 * MINUTE);
  void runUnattended(request, { source: "automation", time, leftRunningMs: 30 * MINUTE }).then(ended);
  // The first patience runs out at 30 minutes, finds isWaiting false and begins anew. At 45
  // nothing has ended; the second runs out at 60, inside the next advance.
  await vi.advanceTimersByTimeAsync(45 * MINUTE);
  expect(ended).not.toHaveBeenCalled();
  isWaiting = true;
  await vi.advanceTimersByTimeAsync(30 * MINUTE);
  expect(ended).toHaveBeenCalledWith({ status: "completed", run: undefined, completion: answered });
  // The command itself goes on for now.
  expect(stop).not.toHaveBeenCalled();
  // Handing over the outcome left the interval alive, since only the run's own end or a stop
  // clears it. The clock now passes 240 minutes and the command is stopped after all.
  await vi.advanceTimersByTimeAsync(240 * MINUTE);
  expect(stop).toHaveBeenCalledOnce();
});

test("a question may wait for its answer until it is out of date, and only then the work's time runs on", async () => {
  let [waitsForPerson, mayWait] = [true, true];
  const stop = vi.fn(async () => {});
  const runUnattended = createUnattendedRuns({
    runAgentHeadless: () => new Promise(() => {}),
    findByTrigger: () => undefined,
    stop,
    isWaiting: () => false,
    waitsForPerson: () => waitsForPerson,
  });
  const request = { sessionId: "s", userMessage: "整理", triggerId: "t" } as Parameters<typeof runUnattended>[0];
  const run = () =>
    void runUnattended(request, { source: "automation", time: createWorkTime(240 * MINUTE, () => mayWait) });
  run();
  // Fourteen hours of waiting use up none of the 240 minutes, or the next 239 could not pass
  // without a stop.
  await vi.advanceTimersByTimeAsync(14 * 60 * MINUTE);
  waitsForPerson = false;
  await vi.advanceTimersByTimeAsync(239 * MINUTE);
  expect(stop).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(5 * MINUTE);
  expect(stop).toHaveBeenCalledOnce();

  waitsForPerson = true;
  run();
  await vi.advanceTimersByTimeAsync(23 * 60 * MINUTE);
  expect(stop).toHaveBeenCalledOnce();
  // The question still stands, but waiting no longer excuses it, so the next look, a minute later,
  // stops this second run.
  mayWait = false;
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(stop).toHaveBeenCalledTimes(2);
});
