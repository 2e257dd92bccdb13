/** A delegation as the parent's agent sees it. */
import { writeTime } from "@riziro/shared/written-times";
import type { DelegationPorts } from "./ports";
import { isOpen, isRunning, type BlockedEvent, type Delegation } from "./records";
import { lastWordsIn } from "./outcome";
import { NOTHING_LEFT } from "./texts";

/**
 * Takes runId and toldAt out by name, so that this bookkeeping does not reach the agent. Whatever
 * else an event holds is passed on by the rest spread, so a new field of BlockedEvent shows up
 * here unless it is taken out too.
 */
export function blockedEventView(
  { id, runId: _run, toldAt: _told, createdAt, ...event }: BlockedEvent,
  { id: delegationId, childId }: Delegation,
) {
  return { id, delegationId, childSessionId: childId, createdAt: writeTime(createdAt), ...event };
}

const IN_LINE = "还没有开始：同时工作的子会话已满，它在排队，前面的结束后会自动开始。不是卡住了，不要停止它。";

/**
 * The line of waiting children is kept by the workers, hence isInLine is handed in as a function
 * and asked anew for each view.
 */
export function createViews(
  { sessions }: Pick<DelegationPorts, "sessions">,
  isInLine: (delegation: Delegation) => boolean,
) {
  // Joins the live delegation with the stored session of its child. When that session is gone, the
  // fields read from it are undefined and the rest still stands.
  function viewOf(delegation: Delegation) {
    const { id, parentId, childId, isSubtask, status, triggerId, sourceRunId, cancelRequested } = delegation;
    const { startedAt, completedAt, error, resultSummary, isStoppedByPerson, blockedEvents } = delegation;
    const child = sessions.getSession(childId);
    // A session without a stored placement counts as "child", the same default that checkReuse
    // compares with.
    const placement = child?.delegationPlacement ?? "child";
    return {
      delegationId: id,
      taskId: id,
      taskKey: child?.delegationTaskKey,
      triggerId,
      sourceRunId,
      sourceSessionId: parentId,
      parentSessionId: isSubtask ? parentId : undefined,
      relation: isSubtask ? "subtask" : "independent",
      placement,
      projection:
        placement === "current" ? { sessionId: parentId, executionSessionId: childId, taskId: id } : undefined,
      childSessionId: childId,
      channelId: child?.channelId,
      modelId: child?.modelId,
      title: child?.title,
      role: child?.delegationRole,
      goal: child?.delegationGoal,
      presetReference: child?.presetReference,
      permissionMode: child?.permissionMode,
      status,
      inLine: isInLine(delegation) ? IN_LINE : undefined,
      cancelRequested,
      stoppedByUser: isStoppedByPerson || undefined,
      canContinue: !isRunning(delegation),
      startedAt: writeTime(startedAt),
      completedAt: completedAt && writeTime(completedAt),
      error: status === "failed" ? error : undefined,
      resultSummary,
      pendingBlockedEvents: blockedEvents.filter(isOpen).map((event) => blockedEventView(event, delegation)),
    };
  }

  return {
    viewOf,
    /** For one that is asked for by name. The work of an earlier host may have left no summary. */
    async wholeViewOf(delegation: Delegation) {
      const view = viewOf(delegation);
      // The messages are read only for ended work that has neither summary nor a visible error. An
      // error is visible only for failed work, so an interrupted child without a summary goes on
      // to the read.
      if (isRunning(delegation) || view.resultSummary || view.error) return view;
      const { messages } = await sessions.readPage(delegation.childId, { tail: 50 });
      return { ...view, resultSummary: lastWordsIn(messages) ?? NOTHING_LEFT };
    },
  };
}
