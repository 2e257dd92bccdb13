/** What the start and the end of a turn change in the session's record: one write each. */
import type { SessionPatch } from "../../sessions";
import type { RunContext } from "./admission";
import type { OutcomeSummary } from "./outcome";

export function changesAtStart({ request, channel, policy }: RunContext): SessionPatch {
  const { presetReference } = policy;
  return {
    draft: false,
    agentRuntimeLocked: true,
    completedButUnconfirmed: false,
    stoppedByUser: false,
    lastInterruptReason: undefined,
    lastInterruptLabel: undefined,
    lastInterruptAt: undefined,
    channelId: channel.id,
    modelId: request.modelId,
    presetId: presetReference.presetId,
    presetReference,
    pptCapabilityActive: policy.pptCapabilityActive || undefined,
  };
}

export function changesAtEnd(
  { session, request }: RunContext,
  summary: OutcomeSummary,
  hasStarted: boolean,
): SessionPatch {
  const { stoppedByUser, endReason, endReasonLabel } = summary;
  const isForParent = request.initiator === "delegation" && Boolean(session.parentSessionId);
  // Who stopped a turn knows of its end, a child reports to its parent, and a goal tells when it ends itself.
  const isNews = hasStarted && !stoppedByUser && !isForParent && !request.goalIteration;
  return {
    stoppedByUser,
    ...(isNews && { completedButUnconfirmed: true }),
    ...(endReason !== "completed" && interruptionChanges(endReason, endReasonLabel)),
  };
}

export function interruptionChanges(reason: string, label: string): SessionPatch {
  return { lastInterruptReason: reason, lastInterruptLabel: label, lastInterruptAt: Date.now() };
}
