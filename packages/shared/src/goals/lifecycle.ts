import {
  GOAL_REASON_CODES,
  type AgentGoal,
  type GoalLifecycleEntry,
  type GoalReasonCode,
  type GoalStatus,
  type GoalTransitionTarget,
} from "./goal";

const resumableStatuses: readonly GoalStatus[] = ["paused", "blocked", "failed", "stopped", "budget_limited"];

export function isResumableGoalStatus(status: GoalStatus): boolean {
  return resumableStatuses.includes(status);
}

const endedStatuses: readonly GoalStatus[] = ["completed", "stopped", "failed"];

/** A goal that has ended can still be resumed or cleared, until another takes its place and it is archived. */
export function divideGoals<Entry extends { goal: AgentGoal }>(current: readonly Entry[], archived: readonly Entry[]) {
  const isEnded = ({ goal }: Entry) => endedStatuses.includes(goal.status);
  return { live: current.filter((entry) => !isEnded(entry)), history: [...current.filter(isEnded), ...archived] };
}

/** `from` is null before there is a goal. */
export function canTransitionGoalStatus(from: GoalStatus | null, to: GoalTransitionTarget): boolean {
  if (from === null) return to === "active";
  if (to === "cleared") return from !== "active" && from !== "stopping";
  if (from === to) return false;
  if (from === "active") return true;
  if (from === "stopping") return to === "paused" || to === "stopped" || to === "budget_limited";
  if (from === "completed") return false;
  return to === "active" || to === "budget_limited" || to === "paused" || to === "stopped";
}

/** For changes that nobody gives a reason for: the outcome of a turn is one. */
const defaultReasons: Record<GoalTransitionTarget, GoalReasonCode> = {
  active: "resumed",
  stopping: "user_stop",
  paused: "user_pause",
  blocked: "blocked",
  failed: "failed",
  budget_limited: "budget_limited",
  stopped: "user_stop",
  completed: "completed",
  cleared: "cleared",
};

interface GoalTransitionOptions {
  at: number;
  reason?: GoalReasonCode | undefined;
  detail?: string | undefined;
  runId?: string | undefined;
}

/** The goal with its new status, and the change in its log. Whether the change is allowed, callers ask first. */
export function transitionGoalStatus(
  goal: AgentGoal,
  to: GoalTransitionTarget,
  { at, reason = defaultReasons[to], detail, runId }: GoalTransitionOptions,
): AgentGoal {
  if (goal.status === to) return goal;
  const revision = (goal.revision ?? 0) + 1;
  const updatedAt = Math.max(at, goal.updatedAt);
  const entry: GoalLifecycleEntry = {
    id: `${goal.id}:${revision}`,
    goalId: goal.id,
    sessionId: goal.sessionId,
    from: goal.status,
    to,
    reason,
    ...(detail !== undefined && { detail }),
    revision,
    at: updatedAt,
    ...(runId !== undefined && { runId }),
  };
  return {
    ...goal,
    status: to === "cleared" ? "stopped" : to,
    revision,
    updatedAt,
    reasonCode: reason,
    reasonDetail: detail,
    stopReason: to === "cleared" ? "cleared" : to === "active" ? undefined : detail,
    lifecycle: trimGoalLifecycle([...(goal.lifecycle ?? []), entry]),
  };
}

/** Why the goal is in its status. Goals of early versions only know the text they stopped with. */
export function goalReasonCode({ reasonCode, stopReason, status }: AgentGoal): GoalReasonCode {
  return reasonCode ?? GOAL_REASON_CODES.find((code) => code === stopReason) ?? defaultReasons[status];
}

export const GOAL_LIFECYCLE_LIMIT = 50;

/** Keeps how the goal began, how it last ended, and the newest changes. */
export function trimGoalLifecycle(entries: GoalLifecycleEntry[]): GoalLifecycleEntry[] {
  if (entries.length <= GOAL_LIFECYCLE_LIMIT) return entries;
  const kept = new Set<GoalLifecycleEntry>();
  const beginning = entries.find(({ from }) => from === null);
  const ending = entries.findLast(({ to }) => ["completed", "failed", "stopped", "cleared"].includes(to));
  if (beginning) kept.add(beginning);
  if (ending) kept.add(ending);
  for (const entry of entries.toReversed()) {
    if (kept.size >= GOAL_LIFECYCLE_LIMIT) break;
    kept.add(entry);
  }
  return entries.filter((entry) => kept.has(entry));
}
