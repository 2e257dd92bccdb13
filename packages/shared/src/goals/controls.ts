import type { AgentGoal } from "./goal";
import { isResumableGoalStatus } from "./lifecycle";

export interface GoalBudgetUsage {
  kind: "iterations" | "duration" | "tokens";
  used: number;
  limit: number;
}

/** One item for each limit that is set. */
export function goalBudgetUsage({ limits, iteration, elapsedMs = 0, usage }: AgentGoal): GoalBudgetUsage[] {
  const items = [
    { kind: "iterations", used: iteration, limit: limits.maxIterations },
    { kind: "duration", used: elapsedMs, limit: limits.maxDurationMs },
    { kind: "tokens", used: usage?.totalTokens ?? 0, limit: limits.maxTokens },
  ] as const;
  return items.flatMap(({ limit, ...item }) => (limit === undefined ? [] : [{ ...item, limit }]));
}

/** A limit that is reached is used up: the next turn would pass it. */
export function exhaustedGoalBudgets(goal: AgentGoal): GoalBudgetUsage[] {
  return goalBudgetUsage(goal).filter(({ used, limit }) => used >= limit);
}

export interface GoalControls {
  canPause: boolean;
  canStop: boolean;
  canEdit: boolean;
  canResume: boolean;
  canClear: boolean;
  /** The goal cannot go on before a limit is raised. */
  budgetEditRequired: boolean;
}

export function getGoalControls(goal: AgentGoal): GoalControls {
  const { status } = goal;
  const isBusy = status === "active" || status === "stopping" || Boolean(goal.activeRunId);
  const isExhausted = exhaustedGoalBudgets(goal).length > 0;
  return {
    canPause: status === "active",
    canStop: status === "active" || (!isBusy && status !== "completed" && status !== "stopped"),
    canEdit: !isBusy,
    canResume: !isBusy && !isExhausted && isResumableGoalStatus(status),
    canClear: !isBusy,
    budgetEditRequired: isExhausted,
  };
}
