/*
 * Lays out a goal in full: its contract, budget, usage, last progress, transitions and turns,
 * followed by the session's archived goals. The details are drawn from the goal passed in, while
 * the archive reads its own data from the desktop API. The archive is keyed by the length of the
 * goal's lifecycle, so each new entry there mounts it afresh and has the history read again.
 */
import type { AgentGoal } from "@riziro/shared/goals";
import { draftInWords } from "@riziro/shared/quotes";
import { useMemo } from "react";
import { grouped } from "../../../goals";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import {
  ArchivedGoalList,
  goalBudgetText,
  GoalBudgetSummary,
  GoalContractRows,
  GoalDetailRow,
  GoalHeading,
  GoalIterationList,
  GoalTransitionHistory,
} from "./goal-parts";

/** What the goal's bar shows when it is opened: how it stands, its last turns, and the goals before it. */
export function GoalStatusDetails({ goal, now }: { goal: AgentGoal; now: number }) {
  // Evidence may be absent; the empty default lets its length be tested below, and the row is then
  // left out.
  const { sessionId, id, usage, lastSummary, lastEvidence = [] } = goal;
  return (
    <div className="flex flex-col gap-3.5">
      <p className="text-muted-foreground">沿用当前会话上下文，实际工作保留在对话中。</p>
      <dl className="flex flex-col gap-1.5">
        <GoalDetailRow label="目标">{draftInWords(goal.goal)}</GoalDetailRow>
        <GoalContractRows contract={goal.contract} />
        <GoalDetailRow label="预算">{goalBudgetText(goal)}</GoalDetailRow>
        {lastSummary && <GoalDetailRow label="最近进展">{lastSummary}</GoalDetailRow>}
        {usage && (
          <GoalDetailRow label="用量">
            {grouped(usage.totalTokens)} tokens（输入 {grouped(usage.inputTokens)} · 输出 {grouped(usage.outputTokens)}
            ）
          </GoalDetailRow>
        )}
        {lastEvidence.length > 0 && <GoalDetailRow label="证据">{lastEvidence.join("\n")}</GoalDetailRow>}
      </dl>
      <GoalBudgetSummary goal={goal} now={now} />
      <GoalTransitionHistory goal={goal} />
      <GoalHeading>最近轮次</GoalHeading>
      <GoalIterationList goal={goal} />
      <GoalArchive key={goal.lifecycle.length} sessionId={sessionId} currentId={id} />
    </div>
  );
}

/** The session's goals before this one. */
export function GoalArchive({ sessionId, currentId }: { sessionId: string; currentId?: string }) {
  // Memoised so that `useHostData` gets the same function on each render until the session
  // changes.
  const load = useMemo(() => () => desktopAPI.getGoalHistory(sessionId), [sessionId]);
  const history = useHostData("Goal 历史", load);
  // The goal on show is left out by its id; without `currentId` none is dropped. Until the history
  // has arrived the list is empty, so the heading counts 0 beside the loading line.
  const archived = history.value?.filter(({ id }) => id !== currentId) ?? [];
  return (
    <>
      <GoalHeading>归档 Goal（{archived.length}）</GoalHeading>
      {history.failure && (
        <p role="alert" className="text-danger">
          读取历史失败：{history.failure}
        </p>
      )}
      {!history.value && !history.failure && <p className="text-muted-foreground">正在读取历史…</p>}
      <ArchivedGoalList goals={archived} />
    </>
  );
}
