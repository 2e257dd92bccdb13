/*
 * Draws one goal as a list row: its state, objective, latest message, budget, session and the
 * actions that it allows. The parent supplies the entry and the clock, and the row derives its
 * texts from them on each render. A pressed action is not run here: `GoalActions` hands the host
 * call up through `onAct`, with the session and the success text. Archived entries get no actions.
 */
import { getGoalControls, goalStatusText, type AgentGoal } from "@riziro/shared/goals";
import type { GoalOverviewEntry } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { GoalStatusIcon, goalInWords, goalOutcome } from "../../../goals";
import { desktopAPI } from "../../../lib/desktop-api";
import { relativeTime } from "../../../lib/relative-time";
import { useVisitSession } from "../../../state";
import { agentStateOf } from "../../../state/agents";
import { Badge } from "../../../ui/badge";
import { Button } from "../../../ui/button";
import { Tooltip } from "../../../ui/tooltip";
import { budgetText } from "./overview-rules";

interface GoalEntryProps {
  entry: GoalOverviewEntry;
  /**
   * Milliseconds, as `turnStartedAt` is: the difference is divided by 1000 for the seconds shown,
   * and held at 0 should the turn's start lie after `now`.
   */
  now: number;
  /** One action at a time, of whichever goal. */
  isBusy: boolean;
  /**
   * Takes the operation unrun, so the parent decides when to call it and what to do on failure.
   * Goals are acted on by session id, not by goal id.
   */
  onAct(operation: (sessionId: string) => Promise<unknown>, sessionId: string, done: string): void;
}

export function GoalEntry({ entry, now, ...actions }: GoalEntryProps) {
  const { archived } = entry;
  // A copy whose status is replaced by the outcome. Icon, status text, latest message and buttons
  // all read this copy, so they can't disagree; `entry.goal` stays untouched.
  const goal = { ...entry.goal, status: goalOutcome(entry.goal) };
  // Read for archived goals as well, because a hook must run on each render. Requests belong to
  // the session, not to one goal, so the status text of an archived goal gets an empty list
  // instead.
  const requests = useAtomValue(agentStateOf(goal.sessionId).requests);
  const objective = goalInWords(goal.goal);
  const latest = latestOf(goal);
  return (
    <li className="flex gap-3 rounded-md px-3 py-2.5 text-control transition-colors hover:bg-hover">
      <span className="flex h-5 items-center">
        <GoalStatusIcon status={goal.status} />
      </span>
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <p title={goal.goal} className="line-clamp-2 text-body font-medium wrap-anywhere">
          {objective}
        </p>
        {latest && (
          <p title={latest} className="line-clamp-2 wrap-anywhere text-muted-foreground">
            {latest}
          </p>
        )}
        {archived && goal.contract?.verification && (
          <p className="line-clamp-2 wrap-anywhere text-muted-foreground">验收：{goal.contract.verification}</p>
        )}
        <p className="flex flex-wrap items-center gap-x-2 gap-y-0.5 text-caption text-muted-foreground tabular-nums">
          <span className="text-foreground">{goalStatusText(goal, archived ? [] : requests, now)}</span>
          <span>{budgetText(goal, now)}</span>
          <SessionOf entry={entry} />
          {goal.turnStartedAt !== undefined && (
            <span>已运行 {Math.max(0, Math.round((now - goal.turnStartedAt) / 1000))}s</span>
          )}
        </p>
      </div>
      <div className="flex shrink-0 flex-col items-end gap-1.5">
        <time className="text-caption text-muted-foreground tabular-nums">{relativeTime(goal.updatedAt, now)}</time>
        {!archived && <GoalActions goal={goal} {...actions} />}
      </div>
    </li>
  );
}

/** What the agent has said last, or what keeps it from going on. */
function latestOf({ status, retry, stopReason, lastSummary, reasonCode }: AgentGoal): string | undefined {
  // A pending retry goes before all else, whatever the status.
  if (retry) return retry.error;
  // A stop reason equal to the reason code is that code over again and tells the reader nothing
  // more, so it is passed over.
  const isTold = stopReason && stopReason !== reasonCode;
  // The reason counts only while the goal is not completed; otherwise the last summary is used.
  // With neither, the result is undefined and the row leaves the paragraph out.
  return (status !== "completed" && isTold ? stopReason : undefined) ?? lastSummary;
}

function SessionOf({ entry: { goal, sessionTitle: title } }: Pick<GoalEntryProps, "entry">) {
  const visit = useVisitSession();
  // Leaving here is fine for the hook rule, as `useVisitSession` has already run.
  if (!title) return <span className="min-w-0 truncate">会话已删除</span>;
  return (
    <button
      type="button"
      onClick={() => visit(goal.sessionId, title)}
      className="min-w-0 truncate rounded-sm text-primary hover:underline"
    >
      {title}
    </button>
  );
}

function GoalActions({ goal, isBusy, onAct }: { goal: AgentGoal } & Pick<GoalEntryProps, "isBusy" | "onAct">) {
  // Several of these can hold at once, each giving its own button. The budget badge appears only
  // where resuming is not offered and the goal is not completed.
  const { canResume, canPause, canStop, canClear, budgetEditRequired } = getGoalControls(goal);
  // Whether it is offered, the label, the host call, the success text. `as const` keeps each row a
  // tuple, so the destructuring below has exact types. The host calls are passed as bare functions
  // and later called without `desktopAPI` before them.
  const rows = [
    [canResume, "恢复", desktopAPI.resumeGoal, "Goal 已恢复"],
    [canPause, "暂停", desktopAPI.pauseGoal, "Goal 已暂停"],
    [canStop, "停止", desktopAPI.stopGoal, "Goal 已停止"],
    [canClear, "清除", desktopAPI.clearGoal, "Goal 已清除并归档"],
  ] as const;
  return (
    <span className="flex flex-wrap items-center justify-end gap-1">
      {budgetEditRequired && !canResume && goal.status !== "completed" && (
        <Tooltip text="预算耗尽，需回到会话内状态栏提高预算">
          <span className="flex">
            <Badge tone="warning">预算已满</Badge>
          </span>
        </Tooltip>
      )}
      {rows.map(
        ([isOffered, label, operation, done]) =>
          isOffered && (
            <Button
              key={label}
              size="small"
              kind="quiet"
              disabled={isBusy}
              onClick={() => onAct(operation, goal.sessionId, done)}
            >
              {label}
            </Button>
          ),
      )}
    </span>
  );
}
