/** A rewind takes a goal back to where it stood before the turns that go, and an undo brings it back to where it was. */
import { TAKEN_BACK, transitionGoalStatus, type AgentGoal, type GoalStatus } from "@riziro/shared/goals";
import type { LastValue } from "../../workplace/sessions";
import type { GoalsFile } from "./goals-file";
import type { createOutcomeRecords } from "./outcome-records";
import { CLEARED, type GoalRunner } from "./runner";

/** What turns change of a goal. Its words and its limits are the person's. */
interface GoalProgress extends Pick<
  AgentGoal,
  | "id"
  | "status"
  | "reasonCode"
  | "reasonDetail"
  | "stopReason"
  | "iteration"
  | "consecutiveFailures"
  | "elapsedMs"
  | "usage"
  | "lastSummary"
  | "lastEvidence"
> {
  /** The revision in which it came to its status. */
  since: number;
}

export function progressOf(goal: AgentGoal): GoalProgress {
  const { id, status, reasonCode, reasonDetail, stopReason, consecutiveFailures, elapsedMs, usage } = goal;
  return {
    id,
    status,
    reasonCode,
    reasonDetail,
    stopReason,
    // The turn that is just beginning counts already.
    iteration: goal.iteration - (goal.activeRunId ? 1 : 0),
    consecutiveFailures,
    elapsedMs,
    usage,
    lastSummary: goal.lastSummary,
    lastEvidence: goal.lastEvidence,
    since: goal.lifecycle.at(-1)?.revision ?? 0,
  };
}

const AT_WORK: readonly GoalStatus[] = ["active", "stopping"];

/** It never goes on by itself from there. What the person has stopped or paused since stays so. */
export function takenBackTo(goal: AgentGoal, { since, ...progress }: GoalProgress, at: number): AgentGoal {
  const before: AgentGoal = {
    ...goal,
    // In JSON there is nothing that is undefined, and what is absent must go.
    ...NOTHING_YET,
    ...progress,
    ...AT_REST,
    lifecycle: goal.lifecycle.filter(({ revision }) => revision <= since),
    history: goal.history?.filter(({ iteration }) => iteration <= progress.iteration),
  };
  const isPersons = goal.reasonCode === "user_pause" && goal.reasonDetail !== TAKEN_BACK;
  if (goal.status === "stopped" && before.status !== "stopped") {
    return transitionGoalStatus(before, "stopped", { at, reason: goal.reasonCode });
  }
  if (!AT_WORK.includes(before.status)) return before;
  const detail = goal.status === "paused" && isPersons ? undefined : TAKEN_BACK;
  return transitionGoalStatus(before, "paused", { at, reason: "user_pause", detail });
}

const AT_REST = {
  activeRunId: undefined,
  turnStartedAt: undefined,
  retry: undefined,
  waiting: undefined,
  idleCheckin: undefined,
};
const NOTHING_YET = {
  reasonCode: undefined,
  reasonDetail: undefined,
  stopReason: undefined,
  elapsedMs: undefined,
  usage: undefined,
  lastSummary: undefined,
  lastEvidence: undefined,
};

interface GoalParts {
  runner(): Pick<GoalRunner, "get" | "putBack">;
  file(): Pick<GoalsFile, "archive" | "takeOut">;
  records: Pick<ReturnType<typeof createOutcomeRecords>, "putBack">;
}

export function createGoalWayBack({ runner, file, records }: GoalParts): LastValue {
  function putBack(sessionId: string, goal: AgentGoal | undefined): void {
    if (goal) records.putBack(goal);
    runner().putBack(sessionId, goal);
  }

  return {
    now(sessionId) {
      const goal = runner().get(sessionId);
      return goal && progressOf(goal);
    },
    whole: (sessionId) => runner().get(sessionId),

    putBack(sessionId, value, { isKnown, isUndo }) {
      const current = runner().get(sessionId);
      if (!isKnown) {
        if (current && AT_WORK.includes(current.status))
          putBack(sessionId, takenBackTo(current, progressOf(current), Date.now()));
        return;
      }
      const wanted = value as GoalProgress | AgentGoal | undefined;
      const isSame = wanted !== undefined && wanted.id === current?.id;
      // Another one has taken its place since, or it was set up in a turn that goes.
      if (current && !isSame) file().archive(AT_WORK.includes(current.status) ? { ...current, ...CLEARED } : current);
      const goal = isSame ? current : wanted && file().takeOut(wanted.id);
      if (isUndo && wanted) {
        const { goal: words, contract, limits } = goal ?? (wanted as AgentGoal);
        putBack(sessionId, { ...(wanted as AgentGoal), ...AT_REST, goal: words, contract, limits });
      } else putBack(sessionId, goal && takenBackTo(goal, wanted as GoalProgress, Date.now()));
    },
  };
}
