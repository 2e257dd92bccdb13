/** What a page may know of the harness: for each task how far it is, without evidence and fingerprints. */
import type { HarnessTaskView, TaskGraph } from "@riziro/shared/messages";
import { findContinuation } from "./continuation";
import { currentGoalOf, type HarnessTurn, type HarnessSnapshot } from "./snapshot";

type TaskView = HarnessTaskView["tasks"][string];

export function buildHarnessTaskView(snapshot: HarnessSnapshot, graph: TaskGraph): HarnessTaskView {
  const goal = currentGoalOf(snapshot);
  // Tasks get an entry once there is news of them, so a task of the graph without any is missing
  // from the view.
  const tasks = new Map<string, TaskView>();
  /** Each kind of news is gone through from its oldest, so the newest stays. */
  function note(taskId: string | undefined, news: Partial<TaskView>): void {
    // News replaces only the keys it brings, so assurance, execution and the rest gather in one
    // entry. News without a task is dropped.
    if (taskId) tasks.set(taskId, { taskId, ...tasks.get(taskId), ...news });
  }
  // A turn that still runs is placed by its start.
  const timeOf = ({ endedAt, startedAt }: HarnessTurn) => endedAt ?? startedAt;
  const byTime = (one: { timestamp: number }, other: { timestamp: number }) => one.timestamp - other.timestamp;

  for (const [taskId, { state, reason, updatedAt }] of snapshot.verificationByTask) {
    note(taskId, { assurance: { state, reason, updatedAt } });
  }
  for (const { activeTaskId, state } of [...snapshot.turns.values()].sort(
    (one, other) => timeOf(one) - timeOf(other),
  )) {
    note(activeTaskId, { execution: { state } });
  }
  for (const { taskId, summary } of [...snapshot.facts.values()].sort(byTime))
    note(taskId, { lastFactSummary: summary });
  for (const candidate of [...snapshot.candidates.values()].sort(byTime)) {
    // A candidate that names no task is shown at the goal's active task, and is left out if there
    // is none either.
    const { taskId = goal?.activeTaskId, action, reason, blockedReason } = candidate;
    // The flag is either true or absent, for spreading undefined adds no key. It is worked out
    // anew for each view, since the graph may have moved on since the proposal.
    const offer = taskId && findContinuation(snapshot, graph, taskId) && ({ canManuallyContinue: true } as const);
    note(taskId, { shadowCandidate: { action, reason, blockedReason, ...offer } });
  }

  return {
    sessionId: snapshot.sessionId,
    ...(goal && { goal: { state: goal.state, activeTaskId: goal.activeTaskId, pauseReason: goal.pauseReason } }),
    tasks: Object.fromEntries(tasks),
  };
}
