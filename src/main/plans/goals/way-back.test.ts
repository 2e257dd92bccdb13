/*
 * Checks that rewinding a goal restores the progress captured by progressOf, whatever happened to
 * the goal afterwards. Each case moves a goal on, takes it back with takenBackTo, then asks
 * whether a new message from the person would resume it.
 */
import {
  resumesWithMessage,
  transitionGoalStatus,
  type AgentGoal,
  type GoalTransitionTarget,
} from "@riziro/shared/goals";
import { expect, test } from "vitest";
import { progressOf, takenBackTo } from "./way-back";

const turn = { startedAt: 1, finishedAt: 2, status: "continue" as const, summary: "", evidence: [] };
const goal: AgentGoal = {
  id: "g",
  sessionId: "s",
  goal: "写一本书",
  status: "active",
  iteration: 1,
  consecutiveFailures: 0,
  startedAt: 0,
  updatedAt: 0,
  limits: { maxIterations: 2 },
  revision: 1,
  lifecycle: [
    { id: "g:1", goalId: "g", sessionId: "s", from: null, to: "active", reason: "created", revision: 1, at: 0 },
  ],
  lastSummary: "写了第一章",
  history: [{ ...turn, iteration: 1 }],
};
/** Another turn, after which the goal comes to this. */
function later(to: GoalTransitionTarget, more: Partial<AgentGoal> = {}): AgentGoal {
  // The second record and summary are what the rewind must drop again, leaving iteration 1 and its
  // summary.
  const history = [...goal.history!, { ...turn, iteration: 2 }];
  return transitionGoalStatus({ ...goal, iteration: 2, lastSummary: "写了第二章", history, ...more }, to, { at: 9 });
}

// Two rows end as "paused" yet differ in the last column: a pause made by the rewind yields to a
// message, one made by the person does not.
test.each([
  ["at its limit", later("budget_limited"), "paused", true],
  ["completed", later("completed"), "paused", true],
  ["still at work", later("active"), "paused", true],
  ["paused by the person since", later("paused"), "paused", false],
  ["stopped by the person since", later("stopped"), "stopped", false],
])("a goal that is %s stands where it stood before the turn", (_, now, status, goesOnWhenAsked) => {
  const back = takenBackTo(now, progressOf(goal), 10);
  expect(back).toMatchObject({ status, iteration: 1, lastSummary: "写了第一章", history: [{ iteration: 1 }] });
  // The transition made after the snapshot is gone, and the rewind has added its own.
  expect(back.lifecycle.map(({ to }) => to)).toEqual(["active", status]);
  expect(resumesWithMessage(back, "接着做")).toBe(goesOnWhenAsked);
});

test("a question that was answered waits for an answer again", () => {
  const asking = transitionGoalStatus(goal, "blocked", { at: 5, detail: "缺密码" });
  const answered = transitionGoalStatus(asking, "active", { at: 6 });
  // The snapshot was blocked, not at work, so it returns without a new transition and keeps its
  // stop reason.
  const back = takenBackTo(answered, progressOf(asking), 10);
  expect([back.status, back.stopReason, resumesWithMessage(back, "在保险箱里")]).toEqual(["blocked", "缺密码", true]);
});
