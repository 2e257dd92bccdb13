/*
 * Builds the text an agent gets at the start of a goal turn: the goal, its conditions, news since
 * the last turn, the remaining budget and how to report. Optional parts come out falsy when there
 * is nothing to say and are filtered away before joining. The budget part also warns when a
 * projection one turn ahead would exhaust a limit.
 */
import { durationText } from "@riziro/shared";
import { exhaustedGoalBudgets, type AgentGoal } from "@riziro/shared/goals";
import type { GoalTurn } from "./runner";

export const GOAL_REPORT_TOOL = { server: "goal", name: "update_goal" } as const;

/** What the agent is told at the beginning of each turn. */
export function buildGoalTurnPrompt({ goal, isCheckin, said }: GoalTurn): string {
  const { verification, constraints, stopWhen } = goal.contract ?? {};
  const sections = [
    `你正在持续推进一个目标，这是第 ${goal.iteration} 轮。每轮结束后宿主会自动开始下一轮，直到目标完成、受阻或预算用完。`,
    `<goal>\n${goal.goal}\n</goal>`,
    verification && `验收证据：${verification}`,
    constraints && `必须遵守：${constraints}`,
    stopWhen && `遇到以下情况停下来问用户：${stopWhen}`,
    goal.lastSummary && `上一轮的汇报：${goal.lastSummary}`,
    said && `用户在那以后说（以此为准，没有同意的事不要做）：${said}`,
    isCheckin && "用户这段时间没有发来消息。先看看情况有没有变化，再决定下一步。",
    budgetOf(goal),
    [
      "这一轮请推进一段实在的工作，不要重复已经做完的部分，也不要只写计划。",
      `结束前调用一次 ${GOAL_REPORT_TOOL.name} 汇报：`,
      `- complete：目标已经全部达成，并且你亲自核对过。evidence 写真实的证据（命令输出、文件路径、测试结果）${verification ? "，并对应上面的验收证据" : ""}。`,
      "- blocked：只有用户的答复或外部变化才能继续。summary 写清楚需要用户做什么。",
      "- continue：其他情况。summary 写这一轮做成了什么、下一步是什么。",
    ].join("\n"),
  ];
  return sections.filter(Boolean).join("\n\n");
}

function budgetOf(goal: AgentGoal): string | undefined {
  const { maxIterations, maxDurationMs, maxTokens } = goal.limits;
  const { elapsedMs = 0, usage } = goal;
  // A limit that is absent or 0 gets no entry. The running turn counts as remaining: with 5
  // allowed, turn 5 still shows 1.
  const left = [
    maxIterations && `含本轮还有 ${maxIterations - goal.iteration + 1} 轮`,
    maxDurationMs && `运行时长还剩 ${durationText(maxDurationMs - elapsedMs)}`,
    maxTokens && `还剩 ${Math.max(0, maxTokens - (usage?.totalTokens ?? 0)).toLocaleString("en-US")} tokens`,
  ].filter(Boolean);
  if (left.length === 0) return undefined;
  return `预算：${left.join("，")}。${isNearlySpent(goal) ? "预算快用完了：请收尾，把最重要的结果落到文件里，并在汇报中写明还差什么。" : ""}`;
}

/** With another turn like the average one, or with this one, a limit is reached. */
function isNearlySpent(goal: AgentGoal): boolean {
  const { iteration, elapsedMs = 0, usage } = goal;
  // During turn n, n - 1 turns have been paid for, so n / (n - 1) adds one average turn: in turn
  // 4, 90 minutes become 120. The clamps avoid dividing by zero in turn 1. The iteration stays
  // unscaled.
  const next = Math.max(iteration, 2) / Math.max(iteration - 1, 1);
  const soon = {
    ...goal,
    elapsedMs: elapsedMs * next,
    usage: usage && { ...usage, totalTokens: usage.totalTokens * next },
  };
  return exhaustedGoalBudgets(soon).length > 0;
}
