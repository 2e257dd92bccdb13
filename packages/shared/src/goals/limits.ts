import { durationText } from "../duration-text";
import type { AgentGoal, GoalLimits } from "./goal";
import { exhaustedGoalBudgets, type GoalBudgetUsage } from "./controls";

/** What a goal gets that nobody has given limits: an agent that only talks would go on for ever. */
export const DEFAULT_GOAL_LIMITS: Readonly<GoalLimits> = { maxIterations: 50, maxConsecutiveFailures: 3 };

/** Null removes a limit, and what is not named stays. */
export type GoalLimitChanges = { [Limit in keyof GoalLimits]?: number | null | undefined };

export function mergeGoalLimits(limits: GoalLimits, changes: GoalLimitChanges): GoalLimits {
  const merged = Object.entries({ ...limits, ...changes }).filter(([, limit]) => typeof limit === "number");
  return Object.fromEntries(merged) as GoalLimits;
}

export function isValidGoalLimits(limits: GoalLimits): boolean {
  const { maxIterations = 1, maxTokens = 1, maxDurationMs = 1, maxConsecutiveFailures = 0 } = limits;
  const areWhole = [maxIterations, maxTokens, maxConsecutiveFailures].every(Number.isSafeInteger);
  return (
    areWhole &&
    Number.isFinite(maxDurationMs) &&
    Math.min(maxIterations, maxTokens, maxDurationMs, maxConsecutiveFailures) > 0
  );
}

const inWords: Record<GoalBudgetUsage["kind"], (limit: number) => string> = {
  iterations: (limit) => `已达到 ${limit} 轮的上限`,
  duration: (limit) => `运行时长已达到 ${durationText(limit)}的上限`,
  tokens: (limit) => `已用完 ${limit.toLocaleString("en-US")} tokens 的上限`,
};

/** In words, the first limit that is used up. */
export function reachedGoalLimit(goal: AgentGoal): string | undefined {
  const [reached] = exhaustedGoalBudgets(goal);
  return reached && inWords[reached.kind](reached.limit);
}
