/*
 * Checks how a goal changes status, how its log is written and trimmed, which controls it offers,
 * and which messages have it go on. The cases start from one shared goal and spread their changes
 * over a copy. The transition code also returns a new object instead of changing the one it gets,
 * so no case depends on another having run.
 */
import { describe, expect, it } from "vitest";
import {
  canTransitionGoalStatus,
  getGoalControls,
  GOAL_LIFECYCLE_LIMIT,
  goalBudgetUsage,
  goalReasonCode,
  resumesWithMessage,
  transitionGoalStatus,
  trimGoalLifecycle,
  type AgentGoal,
  type GoalLifecycleEntry,
  type GoalStatus,
  type GoalTransitionTarget,
} from ".";

/**
 * Its numbers matter to the cases below. Iteration 3 meets a limit of 3 turns, the empty limits
 * mean no budget can run out, and updatedAt 200 lies after one of the times passed in. Without a
 * reasonCode, the reason is derived from the stop text or the status.
 */
const goal: AgentGoal = {
  id: "goal",
  sessionId: "session",
  goal: "整理会议纪要",
  status: "active",
  iteration: 3,
  consecutiveFailures: 0,
  startedAt: 100,
  updatedAt: 200,
  limits: {},
  revision: 4,
  lifecycle: [],
};

describe("status changes", () => {
  // The filter keeps this order, so the allowed words in each row must follow it too.
  const targets: GoalTransitionTarget[] = [
    "active",
    "stopping",
    "paused",
    "blocked",
    "failed",
    "budget_limited",
    "stopped",
    "completed",
    "cleared",
  ];

  // A stopped goal cannot be stopped again but can be cleared, although clearing also stores
  // "stopped": the check for "cleared" comes before the one for an equal status. Active and
  // stopping goals must come to rest before they can be cleared.
  it.each<[GoalStatus | null, string]>([
    [null, "active"],
    ["active", "stopping paused blocked failed budget_limited stopped completed"],
    ["stopping", "paused budget_limited stopped"],
    ["paused", "active budget_limited stopped cleared"],
    ["blocked", "active paused budget_limited stopped cleared"],
    ["failed", "active paused budget_limited stopped cleared"],
    ["budget_limited", "active paused stopped cleared"],
    ["stopped", "active paused budget_limited cleared"],
    ["completed", "cleared"],
  ])("from %s to %s", (from, allowed) => {
    expect(targets.filter((to) => canTransitionGoalStatus(from, to))).toEqual(allowed.split(" "));
  });

  it("logs each change, and time never goes back", () => {
    // Time 150 is before the goal's updatedAt of 200, so the later one is used for both the goal
    // and its log entry.
    const paused = transitionGoalStatus(goal, "paused", { at: 150, reason: "run_error", detail: "断网", runId: "run" });
    expect(paused).toMatchObject({
      status: "paused",
      revision: 5,
      updatedAt: 200,
      reasonCode: "run_error",
      reasonDetail: "断网",
      stopReason: "断网",
      lifecycle: [{ from: "active", to: "paused", reason: "run_error", revision: 5, at: 200, runId: "run" }],
    });
    const resumed = transitionGoalStatus(paused, "active", { at: 300 });
    expect(resumed).toMatchObject({ status: "active", reasonCode: "resumed", stopReason: undefined, revision: 6 });
    // Ids join the goal's id and the revision, here "goal:5" and "goal:6".
    expect(new Set(resumed.lifecycle.map(({ id }) => id)).size).toBe(2);
    // The very same object comes back: a change to the current status adds neither a revision nor
    // a log entry.
    expect(transitionGoalStatus(resumed, "active", { at: 400 })).toBe(resumed);
  });

  it("stores a cleared goal as a stopped one", () => {
    const cleared = transitionGoalStatus({ ...goal, status: "completed" }, "cleared", { at: 300 });
    expect(cleared).toMatchObject({ status: "stopped", stopReason: "cleared", reasonCode: "cleared" });
    expect(cleared.lifecycle.at(-1)).toMatchObject({ from: "completed", to: "cleared" });
  });

  it("finds the reason of goals that only have a text", () => {
    expect(goalReasonCode({ ...goal, status: "paused", stopReason: "app_restart" })).toBe("app_restart");
    // This text is no reason code, so the default for the status decides.
    expect(goalReasonCode({ ...goal, status: "blocked", stopReason: "需要密码" })).toBe("blocked");
  });

  it("keeps the beginning, the last end and the newest changes of a long log", () => {
    const entry = (revision: number, from: GoalStatus | null, to: GoalTransitionTarget) =>
      ({ id: `${revision}`, revision, from, to }) as GoalLifecycleEntry;
    const log = [entry(1, null, "active"), entry(2, "active", "paused"), entry(3, "active", "failed")];
    // Stops at 51 entries, one over the limit. Revisions 1 and 3 are kept as beginning and last
    // end, and the newest 48, from 51 down to 4, fill the rest, so only 2 drops out.
    while (log.length <= GOAL_LIFECYCLE_LIMIT) log.push(entry(log.length + 1, "paused", "active"));
    expect(trimGoalLifecycle(log)).toEqual(log.filter(({ revision }) => revision !== 2));
    // Exactly 50 entries come back untouched, even with no beginning among them.
    expect(trimGoalLifecycle(log.slice(1))).toEqual(log.slice(1));
  });
});

describe("controls", () => {
  it("lists the limits that are set", () => {
    // The order is that of the code, not of the limits given; without recorded usage, tokens count
    // as 0.
    expect(goalBudgetUsage({ ...goal, elapsedMs: 5, limits: { maxTokens: 9, maxDurationMs: 8 } })).toEqual([
      { kind: "duration", used: 5, limit: 8 },
      { kind: "tokens", used: 0, limit: 9 },
    ]);
  });

  it.each<[string, Partial<AgentGoal>, string]>([
    ["running", {}, "canPause canStop"],
    ["stopping", { status: "stopping" }, ""],
    ["paused", { status: "paused" }, "canStop canEdit canResume canClear"],
    ["paused, its turn still ends", { status: "paused", activeRunId: "run" }, ""],
    ["out of turns", { status: "paused", limits: { maxIterations: 3 } }, "canStop canEdit canClear budgetEditRequired"],
    ["stopped", { status: "stopped" }, "canEdit canResume canClear"],
    ["completed", { status: "completed" }, "canEdit canClear"],
  ])("%s", (_, change, expected) => {
    // Entries come in the order in which getGoalControls writes its fields, and the expected names
    // rely on it.
    const controls = Object.entries(getGoalControls({ ...goal, ...change }));
    expect(controls.flatMap(([name, isOn]) => (isOn ? [name] : [])).join(" ")).toBe(expected);
  });
});

describe("a word that has a goal go on", () => {
  // The reason must be given: a paused goal without one counts as paused by the user, which no
  // message resumes.
  const cutOff: AgentGoal = { ...goal, status: "paused", reasonCode: "app_restart" };
  // A goal that was cut off or failed needs a clear word to go on, while a blocked one takes
  // nearly any answer except a refusal, a request to wait or a question.
  it.each<[string, AgentGoal, boolean]>([
    ["继续", cutOff, true],
    ["好的，继续吧！", cutOff, true],
    ["请接着做", { ...goal, status: "failed" }, true],
    ["/goal resume", cutOff, true],
    ["继续上次的话题", cutOff, false],
    ["进度怎么样？", cutOff, false],
    ["继续", { ...cutOff, reasonCode: "user_pause" }, false],
    ["密码在保险箱里", { ...goal, status: "blocked" }, true],
    ["登录好了", { ...goal, status: "blocked" }, true],
    ["好了", { ...goal, status: "blocked" }, true],
    ["2", { ...goal, status: "blocked" }, true],
    ["算了，不用做了", { ...goal, status: "blocked" }, false],
    ["先别，等一下", { ...goal, status: "blocked" }, false],
    ["嗯？", { ...goal, status: "blocked" }, false],
    ["不要再继续了", cutOff, false],
  ])("%s", (said, resting, isResumed) => expect(resumesWithMessage(resting, said)).toBe(isResumed));
});
