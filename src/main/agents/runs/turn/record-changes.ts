/** What the start and the end of a turn change in the session's record: one write each. */
import { isDeepStrictEqual } from "node:util";
import type { Actor } from "@riziro/shared/provenance";
import type { SessionPatch, StoredAgentSession } from "../../../workplace/sessions";
import type { RunContext } from "./admission";
import { isOfGoal, type OutcomeSummary } from "./outcome";

/** What was chosen while the turn was being prepared is for the next one, and stays. */
export function changesAtStart(
  { session, chosen, policy, folders }: RunContext,
  now: StoredAgentSession,
): SessionPatch {
  const { presetReference } = policy;
  const isAsBefore = (...fields: (keyof StoredAgentSession)[]) =>
    fields.every((field) => isDeepStrictEqual(now[field], session[field]));
  return {
    draft: false,
    agentRuntimeLocked: true,
    completedButUnconfirmed: false,
    stoppedByUser: false,
    lastInterruptReason: undefined,
    lastInterruptLabel: undefined,
    lastInterruptAt: undefined,
    ...(isAsBefore("channelId", "modelId") && chosen),
    lastCwd: folders.cwd,
    ...(isAsBefore("presetReference") && { presetId: presetReference.presetId, presetReference }),
    pptCapabilityActive: policy.pptCapabilityActive || undefined,
  };
}

export function changesAtEnd(
  { session, request }: RunContext,
  summary: OutcomeSummary,
  hasStarted: boolean,
): SessionPatch {
  const { stoppedByUser, endReason, endReasonLabel } = summary;
  return {
    stoppedByUser,
    // A person who has stopped a turn knows of its end.
    ...(hasStarted && !stoppedByUser && newsOfEnd(session, request.taskOrigin?.actor)),
    ...(endReason !== "completed" && interruptionChanges(endReason, endReasonLabel)),
  };
}

/** The session is unread then. A child reports to its parent, though, and a goal tells when it ends itself. */
export function newsOfEnd({ parentSessionId }: StoredAgentSession, startedBy: Actor | undefined): SessionPatch {
  const isForParent = startedBy?.type === "agent" && Boolean(parentSessionId);
  return isForParent || isOfGoal(startedBy) ? {} : { completedButUnconfirmed: true };
}

export function interruptionChanges(reason: string, label: string): SessionPatch {
  return { lastInterruptReason: reason, lastInterruptLabel: label, lastInterruptAt: Date.now() };
}
