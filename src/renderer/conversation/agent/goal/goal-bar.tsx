/*
 * Shows a session's current goal as a bar that unfolds into details, with buttons for what can be
 * done about it now. The goal comes from shared state and runs down through the props; the buttons
 * send their operations to the desktop API and do not change the goal themselves. Editing takes
 * another path: the goal is put into the session's dialog state, from which the editor mounted
 * beside the bar opens. Local state holds only whether the details are unfolded and whether the
 * question before clearing is open.
 */
import { getGoalControls, GOAL_STATUS_LABELS, needsPerson, type AgentGoal } from "@riziro/shared/goals";
import { useSetAtom } from "jotai";
import { Archive, ChevronDown, Pause, Play, SlidersHorizontal, Square } from "lucide-react";
import { useId, useState } from "react";
import { GoalStatusIcon, goalInWords, useNow } from "../../../goals";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { useGoal } from "../../../state/goals/goals";
import { Button } from "../../../ui/button";
import { Confirmation } from "../../../ui/confirmation";
import { IconButton } from "../../../ui/icon-button";
import { GoalStatusDetails } from "./goal-details";
import { goalDialogsOf } from "./goal-dialogs";
import { GoalEditorDialog } from "./goal-editor";
import { GoalHint } from "./goal-hint";
import { GoalReplacement } from "./goal-replacement";
import { GoalStatusDialog } from "./goal-status-dialog";
import { useGoalStatusText } from "./goal-status-text";

/** Above the composer: what the session's agent is pursuing, and what can be done about it. */
export function SessionGoal({ sessionId }: { sessionId: string }) {
  // The dialogs are mounted even without a goal, since the status can be asked for then too. The
  // bar is keyed by the goal's id, so another goal begins with folded details and no open
  // question.
  const goal = useGoal(sessionId);
  return (
    <>
      {goal && <GoalBar key={goal.id} goal={goal} />}
      <GoalHint sessionId={sessionId} />
      <GoalEditorDialog sessionId={sessionId} />
      <GoalStatusDialog sessionId={sessionId} />
      <GoalReplacement sessionId={sessionId} />
    </>
  );
}

function GoalBar({ goal }: { goal: AgentGoal }) {
  const [isOpen, setIsOpen] = useState(false);
  const detailsId = useId();
  // The flag is true while the goal is active or its details are open. The same `now` goes to the
  // status line and to the details, so both reckon from one moment.
  const now = useNow(goal.status === "active" || isOpen);
  const status = useGoalStatusText(goal, now);
  // With a limit of 10 the third turn reads "3/10"; without a limit the number stands alone.
  const { maxIterations } = goal.limits;
  // Of a blocked one the conversation's last words tell.
  const hindrance = needsPerson(goal) && goal.status !== "blocked" && goal.reasonDetail;
  return (
    <div className="chat-column flex min-h-0 flex-col pb-2">
      <section
        aria-label="Goal"
        className="flex min-h-0 flex-col rounded-lg border border-border solid-card text-control"
      >
        <div className="flex items-center gap-1 py-1 pr-1.5 pl-3">
          <GoalStatusIcon status={goal.status} />
          <button
            type="button"
            aria-expanded={isOpen}
            aria-controls={detailsId}
            title={goal.goal}
            onClick={() => setIsOpen(!isOpen)}
            className="flex min-w-0 flex-1 flex-col rounded-sm px-1.5 text-start leading-tight"
          >
            <span className="w-full truncate font-medium">{goalInWords(goal.goal)}</span>
            {/* Read aloud is only what has changed, and no countdown. */}
            <span aria-live="polite" className="sr-only">
              Goal {GOAL_STATUS_LABELS[goal.status]}
            </span>
            <span
              role="status"
              aria-live="off"
              className="w-full truncate text-caption text-muted-foreground tabular-nums"
            >
              {status} · 第 {goal.iteration}
              {maxIterations ? `/${maxIterations}` : ""} 轮{hindrance && ` · ${hindrance}`}
            </span>
          </button>
          <GoalButtons goal={goal} />
          <IconButton
            size="small"
            label={isOpen ? "收起 Goal 详情" : "展开 Goal 详情"}
            aria-expanded={isOpen}
            icon={<ChevronDown className={`transition-transform ${isOpen ? "rotate-180" : ""}`} />}
            onClick={() => setIsOpen(!isOpen)}
          />
        </div>
        {isOpen && (
          <div id={detailsId} className="max-h-[40vh] min-h-0 overflow-y-auto border-t border-border px-4 py-3">
            <GoalStatusDetails goal={goal} now={now} />
          </div>
        )}
      </section>
    </div>
  );
}

/**
 * Which buttons appear follows from `getGoalControls` alone, together with whether the goal is
 * completed.
 */
function GoalButtons({ goal }: { goal: AgentGoal }) {
  const { sessionId } = goal;
  const edit = useSetAtom(goalDialogsOf(sessionId).editor);
  // When the budget must be raised first, the small edit icon gives way to a button with words.
  // Both open the same editor, and the conditions exclude each other, so the two never stand side
  // by side.
  const { canPause, canStop, canEdit, canResume, canClear, budgetEditRequired } = getGoalControls(goal);
  // Stop, pause and resume share this one action: each button passes its API function, which is
  // then called with the session's id. Clearing has an action of its own because it also reports
  // its success.
  const act = useAction("Goal 操作失败", async (operation: (id: string) => Promise<unknown>) => {
    await operation(sessionId);
  });
  const clear = useAction("Goal 操作失败", async () => {
    await desktopAPI.clearGoal(sessionId);
    toast.success("Goal 已清除并归档", { description: "发送 /goal status 可以查看归档。" });
  });
  const [isClearing, setIsClearing] = useState(false);
  // Either action under way disables all the buttons, so that a pause, say, cannot be started
  // while a clear is still running.
  const common = { size: "small" as const, disabled: act.isBusy || clear.isBusy };
  // A completed goal is cleared at once and cannot be edited. An unfinished one asks first,
  // because it cannot be resumed from the archive.
  const isUnfinished = goal.status !== "completed";
  return (
    <span className="flex shrink-0 items-center gap-0.5">
      {canEdit && isUnfinished && !budgetEditRequired && (
        <IconButton {...common} label="编辑目标、契约与预算" icon={<SlidersHorizontal />} onClick={() => edit(goal)} />
      )}
      {canClear && (
        <IconButton
          {...common}
          label="清除并归档 Goal"
          icon={<Archive />}
          onClick={() => (isUnfinished ? setIsClearing(true) : clear.run())}
        />
      )}
      <Confirmation
        isOpen={isClearing}
        title="清除并归档这个 Goal？"
        description={`「${goalInWords(goal.goal)}」还没有完成，归档后不能再恢复。已经做出的改动都会保留。`}
        confirmLabel="清除并归档"
        onConfirm={() => {
          // The question closes before the work begins; from then on the disabled buttons show
          // that clearing is under way.
          setIsClearing(false);
          clear.run();
        }}
        onCancel={() => setIsClearing(false)}
      />
      {canStop && (
        <IconButton {...common} label="停止 Goal" icon={<Square />} onClick={() => act.run(desktopAPI.stopGoal)} />
      )}
      {canPause && (
        <IconButton {...common} label="暂停 Goal" icon={<Pause />} onClick={() => act.run(desktopAPI.pauseGoal)} />
      )}
      {canResume && (
        <Button {...common} icon={<Play />} onClick={() => act.run(desktopAPI.resumeGoal)}>
          恢复
        </Button>
      )}
      {budgetEditRequired && canEdit && isUnfinished && (
        <Button {...common} onClick={() => edit(goal)}>
          提高预算
        </Button>
      )}
    </span>
  );
}
