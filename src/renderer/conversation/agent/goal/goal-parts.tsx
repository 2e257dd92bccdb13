/** The pieces that the goal's details and its dialog are put together from. */
import { shortened } from "@riziro/shared";
import { durationText } from "@riziro/shared";
import {
  GOAL_STATUS_LABELS,
  goalBudgetUsage,
  goalElapsedMs,
  goalReasonCode,
  goalTransitionReason,
  type AgentGoal,
  type GoalBudgetUsage,
  type GoalContract,
  type GoalTransitionTarget,
  type GoalTurnRecord,
} from "@riziro/shared/goals";
import type { ReactNode } from "react";
import { goalInWords, goalOutcome, grouped, limitInWords } from "../../../goals";
import { Disclosure } from "../../../ui/disclosure";
import { Progress } from "../../../ui/progress";

/**
 * Bounds both the turns and the transitions that are drawn; each list takes its entries from the
 * end.
 */
const MOST_SHOWN = 10;

/**
 * Draws a dt and dd pair, so it belongs inside a dl. Line breaks in the value are kept, and long
 * words break rather than widen the row.
 */
export function GoalDetailRow({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex gap-3">
      <dt className="w-14 shrink-0 text-end text-muted-foreground">{label}</dt>
      <dd className="min-w-0 flex-1 wrap-anywhere whitespace-pre-wrap select-text">{children}</dd>
    </div>
  );
}

interface ContractRowsProps {
  /**
   * The explicit undefined lets a caller hand on goal.contract as it is, whether set or not.
   */
  contract?: GoalContract | undefined;
  stopLabel?: string;
}

/**
 * A row whose text is missing or empty is left out. Without a contract nothing is rendered at all,
 * which lets a surrounding dl hide itself with empty:hidden.
 */
export function GoalContractRows({ contract = {}, stopLabel = "停止条件" }: ContractRowsProps) {
  const { verification, constraints, stopWhen } = contract;
  return (
    <>
      {verification && <GoalDetailRow label="验收">{verification}</GoalDetailRow>}
      {constraints && <GoalDetailRow label="约束">{constraints}</GoalDetailRow>}
      {stopWhen && <GoalDetailRow label={stopLabel}>{stopWhen}</GoalDetailRow>}
    </>
  );
}

/**
 * Joins the limits that are set and then the failure limit, which is named in any case. If none of
 * the first three is set, the text begins with 不限 instead.
 */
export function goalBudgetText({ limits }: AgentGoal): string {
  // An unset limit is falsy and drops out here, as a 0 would.
  const kinds = (["maxIterations", "maxDurationMs", "maxTokens"] as const).filter((kind) => limits[kind]);
  const parts = kinds.map((kind) => limitInWords(kind, limits[kind]));
  const patience = limitInWords("maxConsecutiveFailures", limits.maxConsecutiveFailures);
  return [...(parts.length > 0 ? parts : ["不限"]), patience].join(" · ");
}

/**
 * Keyed by the kind of usage, so the type checker asks for an entry here as soon as
 * GoalBudgetUsage gains a kind.
 */
const budgets: Record<GoalBudgetUsage["kind"], { label: string; inWords(amount: number): string }> = {
  iterations: { label: "轮次", inWords: String },
  duration: { label: "运行时长", inWords: durationText },
  tokens: { label: "Tokens", inWords: grouped },
};

/** How much of each limit is used. */
export function GoalBudgetSummary({ goal, now }: { goal: AgentGoal; now: number }) {
  // The stored elapsed time is replaced in a copy, so that the duration bar follows the `now` it
  // is given and not the stored figure.
  const usage = goalBudgetUsage({ ...goal, elapsedMs: goalElapsedMs(goal, now) });
  if (usage.length === 0) return null;
  return (
    <ul className="flex flex-wrap gap-x-6 gap-y-2">
      {usage.map(({ kind, used, limit }) => {
        const { label, inWords } = budgets[kind];
        // The bar warns from four fifths of the limit on: with a limit of 10 turns, from the
        // eighth. Its value is not capped here, so 12 turns of 10 hand over 1.2.
        return (
          <li key={kind} className="flex min-w-36 flex-1 flex-col gap-1">
            <span className="flex justify-between gap-2 text-caption text-muted-foreground tabular-nums">
              <span>{label}</span>
              <span>
                {inWords(used)} / {inWords(limit)}
              </span>
            </span>
            <Progress label={label} value={used / limit} isWarning={used >= limit * 0.8} />
          </li>
        );
      })}
    </ul>
  );
}

/**
 * The outcome goes before the status: a failed or stopped turn is labelled so, whatever status it
 * carries. Other outcomes are named by the status.
 */
function outcomeLabel({ outcome, status }: GoalTurnRecord): string {
  if (outcome === "failed") return "失败";
  if (outcome === "stopped") return "停止";
  return { complete: "完成", blocked: "受阻", continue: "推进" }[status];
}

export const GoalHeading = ({ children }: { children: ReactNode }) => (
  <h3 className="text-caption font-medium text-muted-foreground">{children}</h3>
);

/** The last turns, the newest first. */
export function GoalIterationList({ goal: { iteration, history } }: { goal: AgentGoal }) {
  // The archive keeps its oldest goals without them.
  if (!history && iteration > 0) return <p className="text-muted-foreground">各轮的记录没有保留</p>;
  // Reached with an empty history, or with none while iteration is still 0; a missing one after
  // that was answered above.
  if (!history?.length) return <p className="text-muted-foreground">尚无已结束的轮次</p>;
  // slice and toReversed both make new arrays, so the history inside the goal keeps its order. The
  // start time is the key, which relies on no two turns shown beginning in the same millisecond.
  // An error that merely repeats the summary is not shown twice.
  return (
    <ol className="flex flex-col gap-2.5">
      {history
        .slice(-MOST_SHOWN)
        .toReversed()
        .map((turn) => (
          <li key={turn.startedAt} className="flex flex-col gap-0.5 select-text">
            <span className="text-caption text-muted-foreground tabular-nums">
              第 {turn.iteration} 轮 · {outcomeLabel(turn)} · {durationText(turn.finishedAt - turn.startedAt)}
            </span>
            <span className="wrap-anywhere whitespace-pre-wrap">{turn.summary}</span>
            {turn.error && turn.error !== turn.summary && (
              <span className="wrap-anywhere text-danger">{turn.error}</span>
            )}
            {turn.evidence.length > 0 && (
              <span className="wrap-anywhere text-muted-foreground">证据：{turn.evidence.join("；")}</span>
            )}
          </li>
        ))}
    </ol>
  );
}

/**
 * ArchivedGoalList uses the same words for a cleared goal, so the two should change together.
 */
const labelOf = (status: GoalTransitionTarget) => (status === "cleared" ? "已清除并归档" : GOAL_STATUS_LABELS[status]);

export function GoalTransitionHistory({ goal: { lifecycle } }: { goal: AgentGoal }) {
  if (lifecycle.length === 0) return null;
  // The title counts all transitions while the list stops at ten: with 14 it says 14 and shows the
  // last 10, the newest first. An entry without `from` reads as coming from 尚未创建.
  return (
    <Disclosure title={`最近状态转移（${lifecycle.length}）`}>
      <ol className="flex flex-col gap-2">
        {lifecycle
          .slice(-MOST_SHOWN)
          .toReversed()
          .map((entry) => (
            <li key={entry.id} className="flex flex-col gap-0.5">
              <span>
                {entry.from ? labelOf(entry.from) : "尚未创建"} → {labelOf(entry.to)}
              </span>
              <span className="wrap-anywhere text-muted-foreground">{goalTransitionReason(entry)}</span>
              <span className="text-caption wrap-anywhere text-muted-foreground tabular-nums">
                {new Date(entry.at).toLocaleString("zh-CN")} · 版本 {entry.revision}
                {entry.runId && ` · 运行 ${entry.runId}`}
              </span>
            </li>
          ))}
      </ol>
    </Disclosure>
  );
}

export function ArchivedGoalList({ goals }: { goals: readonly AgentGoal[] }) {
  return goals.map((goal) => {
    const outcome = goalOutcome(goal);
    // A goal with the outcome `completed` keeps that label even if its reason code is `cleared`;
    // only an unfinished one is called cleared.
    const isGivenUp = outcome !== "completed" && goalReasonCode(goal) === "cleared";
    const end = isGivenUp ? "已清除并归档" : GOAL_STATUS_LABELS[outcome];
    const beginning = new Date(goal.startedAt).toLocaleString("zh-CN");
    // The budget is measured at updatedAt and not at the present, so that the figures of an
    // archived goal do not go on growing with the clock.
    return (
      <Disclosure key={goal.id} title={`${shortened(goalInWords(goal.goal), 40)} · ${end} · ${beginning}`}>
        <div className="flex flex-col gap-3 pb-2 pl-4">
          <dl className="flex flex-col gap-1.5 empty:hidden">
            <GoalContractRows contract={goal.contract} />
          </dl>
          <GoalBudgetSummary goal={goal} now={goal.updatedAt} />
          <GoalTransitionHistory goal={goal} />
          <GoalIterationList goal={goal} />
        </div>
      </Disclosure>
    );
  });
}
