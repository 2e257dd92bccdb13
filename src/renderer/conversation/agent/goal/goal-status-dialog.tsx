/*
 * Shows in a dialog how a session's goal stands or, when there is none, how to start one, together
 * with the archive. Whether it is open lives in an atom per session, apart from the goal itself,
 * so the goal may appear or vanish while the dialog is open and the body changes with it.
 */
import { durationText } from "@riziro/shared";
import { goalElapsedMs, type AgentGoal } from "@riziro/shared/goals";
import { draftInWords } from "@riziro/shared/quotes";
import { useAtom } from "jotai";
import { useNow } from "../../../goals";
import { useGoal } from "../../../state/goals/goals";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { GoalArchive } from "./goal-details";
import { goalDialogsOf } from "./goal-dialogs";
import {
  goalBudgetText,
  GoalBudgetSummary,
  GoalContractRows,
  GoalDetailRow,
  GoalHeading,
  GoalIterationList,
} from "./goal-parts";
import { useGoalStatusText } from "./goal-status-text";

/** What "/goal status" shows. */
export function GoalStatusDialog({ sessionId }: { sessionId: string }) {
  const goal = useGoal(sessionId);
  const [isOpen, setIsOpen] = useAtom(goalDialogsOf(sessionId).isStatusOpen);
  const close = () => setIsOpen(false);
  return (
    <Dialog
      isOpen={isOpen}
      onClose={close}
      title="Goal 状态"
      description={goal ? "当前会话的持续目标；完整历史在状态栏展开查看。" : "当前会话没有 Goal。"}
      actions={<Button onClick={close}>关闭</Button>}
    >
      {goal ? (
        <GoalStatus goal={goal} />
      ) : (
        <div className="flex flex-col gap-3.5">
          <p>
            在输入框输入 <code>/goal 目标</code> 启动持续目标。
          </p>
          <GoalArchive sessionId={sessionId} />
        </div>
      )}
    </Dialog>
  );
}

/**
 * A component of its own, so that the clock and the status hook run only when there is a goal;
 * hooks cannot stand under a condition.
 */
function GoalStatus({ goal }: { goal: AgentGoal }) {
  // One reading serves the status, the elapsed time and the bars, so they cannot disagree within a
  // render.
  const now = useNow();
  const status = useGoalStatusText(goal, now);
  const { iteration, lastSummary, lastEvidence = [] } = goal;
  // The budget stands here twice: as text, which says 不限 when nothing but the failure limit is
  // set, and below as bars, which vanish when there is no usage to show.
  return (
    <div className="flex flex-col gap-4">
      <dl className="flex flex-col gap-1.5">
        <GoalDetailRow label="目标">{draftInWords(goal.goal)}</GoalDetailRow>
        <GoalDetailRow label="状态">
          {status} · 第 {iteration} 轮
        </GoalDetailRow>
        <GoalDetailRow label="耗时">{durationText(goalElapsedMs(goal, now))}</GoalDetailRow>
        <GoalDetailRow label="预算">{goalBudgetText(goal)}</GoalDetailRow>
        <GoalContractRows contract={goal.contract} />
        {lastSummary && <GoalDetailRow label="最近进展">{lastSummary}</GoalDetailRow>}
        {lastEvidence.length > 0 && <GoalDetailRow label="证据">{lastEvidence.join("；")}</GoalDetailRow>}
      </dl>
      <GoalBudgetSummary goal={goal} now={now} />
      <GoalHeading>最近轮次</GoalHeading>
      <GoalIterationList goal={goal} />
    </div>
  );
}
