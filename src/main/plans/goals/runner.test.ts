/*
 * Drives the goal runner through whole lives of a goal on a fake clock, with the outside world
 * replaced by small ports. Each test starts a goal through `start`, which hands prepared results
 * to the turns, then moves the time on and looks at the goal and the turns begun. The runner works
 * with timers and promises, so the asynchronous timer calls are needed to let both settle before
 * anything is expected. Moving the timers and setting the system time are different things here:
 * the latter shifts the clock without firing a timer, which stands for sleep or a corrected clock.
 */
import { goalElapsedMs, type AgentGoal } from "@riziro/shared/goals";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createGoalRunner, type GoalRunnerPorts, type GoalTurn } from "./runner";
import type { GoalTurnResult } from "./verdict";

beforeEach(() => void vi.useFakeTimers());
// Real timers come back after a test, so its faked time cannot leak into another.
afterEach(() => void vi.useRealTimers());

const progress: GoalTurnResult = { status: "continue", outcome: "success", summary: "推进", evidence: [] };
/**
 * A passing hindrance leads to a new attempt later; a lasting one would pause the goal at once.
 */
const brokenOff: GoalTurnResult = { ...progress, outcome: "failed", error: "断网", hindrance: "passing" };
const minutes = (count: number) => count * 60_000;

/** The answers are given to the turns in their order; a turn beyond them never ends. */
function start(answers: GoalTurnResult[], ports: Partial<GoalRunnerPorts> = {}) {
  // Holds the turns in the order they began, including one that is still running.
  const turns: GoalTurn[] = [];
  const runner = createGoalRunner({
    isFree: () => true,
    waitingFor: () => undefined,
    isReachable: async () => true,
    runTurn(turn) {
      turns.push(turn);
      const answer = answers.shift();
      // The open promise keeps the turn running, so the goal stays as it is in mid-turn and no
      // further turn follows.
      return answer ? Promise.resolve(answer) : new Promise(() => {});
    },
    isWoken: () => false,
    stopTurn: () => Promise.resolve(),
    callOffChildren() {},
    changed() {},
    keepCleared() {},
    idleCheckin: () => undefined,
    // A fixed value makes the rests between attempts predictable; the retry test counts on 1, 5
    // and 15 minutes.
    random: () => 0.5,
    ...ports,
  });
  // The first turn is set on a timer of 0 ms, so nothing runs until the test moves the time on.
  runner.start("s", "写一份说明");
  // `goal` is a function because the runner replaces the goal object at each change; one kept from
  // before would be stale.
  return { runner, turns, goal: () => runner.get("s")! };
}

test("a turn follows the other until a limit, and the agent's own word counts for more", async () => {
  const { runner, goal } = start([progress, progress, { ...progress, status: "blocked", summary: "缺密码" }]);
  // Pausing before the first timer fires means that there is no turn to wait for. The pause is
  // needed since limits cannot be changed on a running goal.
  await runner.pause("s");
  runner.update("s", { limits: { maxIterations: 3 } });
  runner.resume("s");
  await vi.runAllTimersAsync();
  // The third turn reaches the limit of 3 and reports an obstacle as well; the obstacle decides
  // the status.
  expect(goal()).toMatchObject({ status: "blocked", iteration: 3, reasonDetail: "缺密码" });
  expect(() => runner.resume("s")).toThrow("Goal 预算不足：已达到 3 轮的上限");
  // The refused resume still moves the goal from "blocked" to "budget_limited" before it throws.
  expect(goal().status).toBe("budget_limited");
});

test("a clock that goes back does not put a goal to sleep", async () => {
  const { turns } = start([progress], { idleCheckin: () => ({ intervalMs: minutes(10), maxCount: 3 }) });
  await vi.advanceTimersByTimeAsync(0);
  // The clock goes back a day after the first turn. The rest is measured by elapsed time, so the
  // second turn is still due after 10 minutes and has begun by the 11th.
  vi.setSystemTime(Date.now() - minutes(24 * 60));
  await vi.advanceTimersByTimeAsync(minutes(11));
  expect(turns).toHaveLength(2);
});

test("handing the work out does not spare the budget", async () => {
  const { runner } = start([]);
  await runner.pause("s");
  runner.update("s", { limits: { maxTokens: 10 } });
  // No turn has run, yet the cost counts on a paused goal as well: 11 tokens against a limit of
  // 10.
  runner.addCost("s", { inputTokens: 9, outputTokens: 2, totalTokens: 11 });
  expect(() => runner.resume("s")).toThrow("Goal 预算不足：已用完 10 tokens 的上限");
});

test("the time in which it waits for the person does not count", async () => {
  const { runner, goal } = start([]);
  await vi.advanceTimersByTimeAsync(0);
  // Two requests overlap. The clock stops at minute 1 when "a" opens, stays stopped at minute 21
  // when "a" closes, because "b" is still open, and runs again from minute 31.
  for (const [wait, request, isOpen] of [
    [1, "a", true],
    [10, "b", true],
    [10, "a", false],
    [10, "b", false],
  ] as const) {
    await vi.advanceTimersByTimeAsync(minutes(wait));
    runner.noteRequest("s", request, isOpen);
  }
  await vi.advanceTimersByTimeAsync(minutes(2));
  // One minute before the requests and two after them; the 30 between are left out.
  expect(goalElapsedMs(goal(), Date.now())).toBe(minutes(3));
});

test("a claim without a proof is no progress, and three of those end it", async () => {
  // Evidence of mere blanks counts as none.
  const claim: GoalTurnResult = { ...progress, status: "complete", evidence: [" "] };
  const { goal } = start([progress, claim, claim, claim]);
  await vi.runAllTimersAsync();
  // Four turns in all: the one with progress, then three empty claims in a row.
  expect(goal()).toMatchObject({ status: "failed", iteration: 4, reasonDetail: "连续无进展次数达到上限" });
});

test("a run that breaks off is tried again three times, later each time", async () => {
  const { turns, goal } = start([brokenOff, brokenOff, brokenOff, brokenOff]);
  await vi.advanceTimersByTimeAsync(0);
  for (const [attempt, wait] of [1, 5, 15].entries()) {
    // The iteration is back at 0 because a run that broke off is not counted as a turn.
    expect(goal()).toMatchObject({ status: "active", iteration: 0, retry: { attempt: attempt + 1, error: "断网" } });
    // One second short of the rest nothing may have begun; the last second then brings the next
    // attempt.
    await vi.advanceTimersByTimeAsync(minutes(wait) - 1000);
    expect(turns).toHaveLength(attempt + 1);
    await vi.advanceTimersByTimeAsync(1000);
  }
  // The fourth failure finds no rest left to take, so the goal pauses with the last error as its
  // reason.
  expect(goal()).toMatchObject({ status: "paused", reasonCode: "retry_exhausted", reasonDetail: "断网" });
  expect(goal().retry).toBeUndefined();
});

test("a night without a network uses up no attempts, and a word of the person is heard at once", async () => {
  let isReachable = false;
  const { runner, turns, goal } = start([brokenOff, brokenOff, progress], { isReachable: async () => isReachable });
  // The first run fails at once. After its rest the runner asks for the network again and again
  // without beginning a turn, so the attempt stays at 1.
  await vi.advanceTimersByTimeAsync(minutes(8 * 60));
  expect(turns).toHaveLength(1);
  expect(goal()).toMatchObject({ status: "active", retry: { attempt: 1 } });
  isReachable = true;
  await vi.advanceTimersByTimeAsync(minutes(1));
  // With the network back the second run begins and fails too, which makes this attempt 2.
  expect(goal().retry?.attempt).toBe(2);
  isReachable = false;
  runner.noteUserActivity("s");
  await vi.advanceTimersByTimeAsync(1000);
  // The person's word drops the retry, so the network is not asked for. The third turn begins at
  // once, and the fourth follows after the usual 500 ms.
  expect(turns).toHaveLength(4);
});

test("who gives the goals to somebody else while one looks for the network begins no turn", async () => {
  const reached = Promise.withResolvers<boolean>();
  const { runner, turns } = start([brokenOff], { isReachable: () => reached.promise });
  // The retry is due after a minute, so by now the runner hangs in its question about the network.
  await vi.advanceTimersByTimeAsync(minutes(2));
  // Clearing the timers does not reach that open question; the runner has to notice after the
  // answer that the goal is no longer its own.
  runner.forget();
  reached.resolve(true);
  await vi.advanceTimersByTimeAsync(minutes(2));
  expect(turns).toHaveLength(1);
});

test("it waits while the session is taken or plans, and a deferred turn does not count", async () => {
  let isFree = false;
  let waiting: AgentGoal["waiting"] = "plan_mode";
  const deferred: GoalTurnResult = { ...progress, outcome: "deferred" };
  const { turns, goal } = start([deferred], { isFree: () => isFree, waitingFor: () => waiting });
  await vi.advanceTimersByTimeAsync(2000);
  isFree = true;
  await vi.advanceTimersByTimeAsync(1000);
  expect(goal().waiting).toBe("plan_mode");
  expect(turns).toHaveLength(0);
  waiting = undefined;
  // The first turn is deferred and the second begins 250 ms later. The deferred one gives its
  // iteration back and leaves no record, so the second is number 1.
  await vi.advanceTimersByTimeAsync(2000);
  expect(turns).toHaveLength(2);
  expect(goal()).toMatchObject({ iteration: 1, history: [] });
});

test("a pause waits for the turn, but not for ever, and a late answer only costs", async () => {
  const late = Promise.withResolvers<GoalTurnResult>();
  const { runner, goal } = start([], { runTurn: () => late.promise, stopTurn: () => new Promise(() => {}) });
  await vi.advanceTimersByTimeAsync(1000);
  const paused = runner.pause("s");
  // The status changes before the first await inside `pause`, so it can be seen without moving the
  // time.
  expect(goal().status).toBe("stopping");
  const again = runner.pause("s");
  // `stopTurn` never resolves here, so the limit of 5 seconds ends the waiting.
  await vi.advanceTimersByTimeAsync(5000);
  expect(await paused).toMatchObject({ status: "paused", reasonCode: "user_pause" });
  // The second call waits for the first one's halt and returns the very same goal object, with no
  // further change.
  expect(await again).toBe(await paused);
  // The goal is paused, but its turn has not ended; a resume now could set two turns to work in
  // one session.
  expect(() => runner.resume("s")).toThrow("仍在运行");
  const usage = { inputTokens: 2, outputTokens: 1, totalTokens: 3 };
  late.resolve({ ...progress, status: "complete", evidence: ["有"], usage });
  await vi.advanceTimersByTimeAsync(0);
  // The late claim of completion is dropped. Its tokens count, and so do the 1 + 5 seconds it ran.
  expect(goal()).toMatchObject({ status: "paused", elapsedMs: 6000, usage, history: [] });
});

test("a stop holds when the turn has just ended by itself, and between two turns", async () => {
  const late = Promise.withResolvers<GoalTurnResult>();
  const { runner, goal } = start([], { runTurn: () => late.promise });
  await vi.advanceTimersByTimeAsync(0);
  // During a turn this merely sets a mark; the goal pauses once the result is there. As the turn
  // ended by itself, it still counts as iteration 1.
  runner.interrupt("s");
  late.resolve(progress);
  await vi.advanceTimersByTimeAsync(minutes(1));
  expect(goal()).toMatchObject({ status: "paused", reasonCode: "user_interrupt", iteration: 1 });

  const { runner: other, turns } = start([progress]);
  await vi.advanceTimersByTimeAsync(0);
  // Here the goal rests between two turns, so the first call pauses it at once and the second
  // finds nothing active.
  expect([other.interrupt("s"), other.interrupt("s")]).toEqual([true, false]);
  await vi.advanceTimersByTimeAsync(minutes(1));
  expect(turns).toHaveLength(1);
});

test("with check-ins it rests between turns, and stands still until the person is there again", async () => {
  const rest = { intervalMs: minutes(10), maxCount: 2 };
  const { runner, turns, goal } = start([progress, progress, progress], { idleCheckin: () => rest });
  await vi.advanceTimersByTimeAsync(minutes(60));
  expect(turns.map(({ isCheckin }) => isCheckin)).toEqual([false, true, true]);
  // Two check-ins use up the allowance. The goal stays "active" but has no timer any more, so it
  // needs a word of the person to go on.
  expect(goal()).toMatchObject({ status: "active", idleCheckin: { count: 2, paused: true } });
  runner.noteUserActivity("s");
  await vi.advanceTimersByTimeAsync(0);
  expect(turns).toHaveLength(4);
});

test("a goal that waits to try again goes on when the person's own turn went well", async () => {
  const { runner, turns, goal } = start([brokenOff]);
  await vi.advanceTimersByTimeAsync(0);
  runner.noteUserActivity("s");
  await vi.advanceTimersByTimeAsync(0);
  // The new turn begins without the minute of rest, and the retry is gone.
  expect([turns.length, goal().retry]).toEqual([2, undefined]);
});

test("what an earlier host was working on is paused, and the next goal goes on counting", async () => {
  const { runner: before, goal } = start([]);
  await vi.advanceTimersByTimeAsync(0);
  const { runner, turns } = start([{ ...progress, status: "complete", evidence: ["有"] }]);
  // A copy of a goal in the middle of its turn, moved to another session. Pausing the first runner
  // afterwards does not touch it, as changes make new objects.
  const stored: AgentGoal = { ...goal(), sessionId: "t", retry: { attempt: 1, nextAt: 0, error: "" } };
  before.pauseAll();
  runner.restore([stored]);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(runner.get("t")).toMatchObject({ status: "paused", reasonCode: "app_restart", retry: undefined });
  // The one turn belongs to the goal that this runner started in "s"; the restored one begins
  // nothing.
  expect(turns).toHaveLength(1);
  const { revision } = runner.get("s")!;
  expect(runner.start("s", "下一个").revision).toBe(revision + 1);
});

test("the night in which the lid was closed does not count", async () => {
  const turn = Promise.withResolvers<GoalTurnResult>();
  const { goal } = start([], { runTurn: () => turn.promise });
  await vi.advanceTimersByTimeAsync(minutes(5));
  // Eight hours pass on the clock while no timer fires, as when the machine sleeps. The next look,
  // 10 seconds later, sees the gap and moves the start of the turn.
  vi.setSystemTime(Date.now() + minutes(8 * 60));
  await vi.advanceTimersByTimeAsync(minutes(5));
  expect(goalElapsedMs(goal(), Date.now())).toBeLessThanOrEqual(minutes(10));
  // This time the turn ends before another look, so the gap has to be found at the end of the
  // turn.
  vi.setSystemTime(Date.now() + minutes(8 * 60));
  turn.resolve({ ...progress, status: "blocked" });
  await vi.advanceTimersByTimeAsync(0);
  expect(goal().elapsedMs).toBeLessThanOrEqual(minutes(10));
  // A gap is left out as a whole, along with the waking seconds since the last look, so the sum
  // falls slightly short of 10 minutes.
  expect(goal().elapsedMs).toBeGreaterThan(minutes(9));
});
