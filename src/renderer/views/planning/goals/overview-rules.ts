/*
 * Decides which goals are listed, in what order and under which workspace, and words their
 * budgets. `listGoals` comes first: it splits and sorts, and `groupByWorkspace` then keeps that
 * order within each group. These functions hold no state; the current time is passed in.
 */
import { durationText } from "@riziro/shared";
import {
  divideGoals,
  goalBudgetUsage,
  goalElapsedMs,
  needsPerson,
  type AgentGoal,
  type GoalBudgetUsage,
} from "@riziro/shared/goals";
import type { GoalOverviewEntry } from "@riziro/shared/messages";

interface GoalLists {
  live: GoalOverviewEntry[];
  ended: GoalOverviewEntry[];
}

const newestFirst = (one: GoalOverviewEntry, other: GoalOverviewEntry) => other.goal.updatedAt - one.goal.updatedAt;

export function listGoals(current: readonly GoalOverviewEntry[], archived: readonly GoalOverviewEntry[]): GoalLists {
  // A goal that is both current and archived is kept once, as the current one.
  const isCurrent = ({ goal }: GoalOverviewEntry) => current.some((entry) => entry.goal.id === goal.id);
  const { live, history } = divideGoals(
    current,
    archived.filter((entry) => !isCurrent(entry)),
  );
  // Sorts in place, which touches the arrays that `divideGoals` returned.
  return { live: live.sort(newestFirst), ended: history.sort(newestFirst) };
}

interface GoalGroup {
  workspaceId: string | undefined;
  name: string;
  entries: GoalOverviewEntry[];
  isWaiting: boolean;
}

const isWaiting = ({ goal, archived }: GoalOverviewEntry): boolean => !archived && needsPerson(goal);

/** Goals of deleted sessions stand last, and what waits for the person before what does not. */
export function groupByWorkspace(
  entries: readonly GoalOverviewEntry[],
  workspaces: readonly { id: string; name: string }[],
): GoalGroup[] {
  const groups = [...Map.groupBy(entries, ({ workspaceId }) => workspaceId)].map(([workspaceId, members]) => ({
    workspaceId,
    name: workspaceId ? (workspaces.find(({ id }) => id === workspaceId)?.name ?? "未知项目") : "会话已删除",
    entries: members,
    isWaiting: members.some(isWaiting),
  }));
  const newest = (group: GoalGroup) => Math.max(...group.entries.map(({ goal }) => goal.updatedAt));
  // Lower stands first: 0 for a workspace that waits for the person, 1 for one that does not, 2
  // for no workspace. Equal ranks are ordered by their most recently updated goal.
  const rank = (group: GoalGroup) => (group.workspaceId ? (group.isWaiting ? 0 : 1) : 2);
  return groups.sort((one, other) => rank(one) - rank(other) || newest(other) - newest(one));
}

/**
 * 9,999 stays "9,999", 12,345 becomes "1.2 万", and 20,000 becomes "2 万" as a trailing ".0" is
 * dropped.
 */
const tokens = (count: number) =>
  count < 10_000 ? count.toLocaleString("en-US") : `${(count / 10_000).toFixed(1).replace(/\.0$/, "")} 万`;

const budgets: Record<GoalBudgetUsage["kind"], (used: number, limit: number) => string> = {
  iterations: (used, limit) => `${used}/${limit} 轮`,
  duration: (used, limit) => `${durationText(used)} / ${durationText(limit)}`,
  tokens: (used, limit) => `${tokens(used)}/${tokens(limit)} tokens`,
};

/** How much of its budget a goal has used. */
export function budgetText(goal: AgentGoal, now: number): string {
  // The elapsed time is worked out for `now`, so the text moves on between updates of the goal.
  const usage = goalBudgetUsage({ ...goal, elapsedMs: goalElapsedMs(goal, now) });
  const limits = usage.map(({ kind, used, limit }) => budgets[kind](used, limit)).join(" · ") || "不限预算";
  // Without a limit on iterations the round is put in front: round 3 with no budget at all reads
  // "第 3 轮 · 不限预算".
  return goal.limits.maxIterations ? limits : `第 ${goal.iteration} 轮 · ${limits}`;
}
