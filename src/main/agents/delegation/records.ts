/** Who works for whom. What must outlive the host stands in the children's records; the rest of it is held here. */
import type { UserQuestion } from "@riziro/shared/messages";
import type { DelegationResult, DelegationStatus } from "@riziro/shared/sessions";
import type { Sessions, StoredAgentSession } from "../../workplace/sessions";
import { FILES_TAKEN_BACK, ORDER_TAKEN_BACK, RESULT_TAKEN_BACK } from "./texts";

export type CancelReason = "parent_cancel" | "delegation_cancel";

/** A child has asked the person something, and waits. Its parent may answer too. */
export interface BlockedEvent {
  /** That of the request. */
  id: string;
  runId: string;
  kind: "ask_user" | "permission" | "plan";
  questions?: UserQuestion[];
  plan?: string | undefined;
  toolName?: string;
  /** What would be allowed. */
  call?: string;
  createdAt: number;
  /** The parent has heard of it, and is not told again. */
  toldAt?: number;
  resolvedAt?: number;
}

export interface Delegation {
  readonly id: string;
  readonly parentId: string;
  readonly childId: string;
  /** Otherwise it stands on its own: it neither ends with its parent nor wakes it. */
  readonly isSubtask: boolean;
  status: DelegationStatus;
  /** The earlier host has taken the child's turn along, and the child has not gone on since. */
  isOfEarlierHost?: boolean;
  /** The trigger of the child's current turn for its parent. */
  triggerId?: string;
  /** Takes the task back while it still waits for the child's session to be free. */
  withhold?(): void;
  sourceRunId?: string | undefined;
  /** The parent's call that ordered what the child does or did last, and the one that had it made. */
  callId?: string | undefined;
  readonly madeBy?: string;
  startedAt: number;
  completedAt?: number | undefined;
  error?: string | undefined;
  resultSummary?: string | undefined;
  cancelRequested?: CancelReason | undefined;
  /** Nobody goes on with it unless the person asks for that. */
  isStoppedByPerson?: boolean;
  /** The parent knows how it has ended. */
  isKnown: boolean;
  /** The person has let the child go on themselves. */
  isWithPerson?: boolean;
  /** The parent was told to rest before it knew: this does not wake it, and its next turn is told. */
  isHeldBack?: boolean;
  /** How it stood when the conversation that ordered it was taken back. */
  takenBack?: { wasRunning: boolean; wasKnown: boolean } | undefined;
  /** The child is about to go on, and its parent waits for that. */
  isReturning?: boolean;
  /** The child's task, which it has not read: it was stopped while it stood in line. */
  unread?: string | undefined;
  blockedEvents: BlockedEvent[];
}

export type DelegationRecords = ReturnType<typeof createDelegationRecords>;

const MOST_ANSWERED = 200;

export const isOpen = ({ resolvedAt }: BlockedEvent) => resolvedAt === undefined;
export const isRunning = ({ status }: Delegation) => status === "running";
export const parentOf = ({ sourceSessionId, parentSessionId }: StoredAgentSession) =>
  sourceSessionId ?? parentSessionId ?? undefined;

export function createDelegationRecords(
  sessions: Pick<Sessions, "getSession" | "listSessions" | "updateSession" | "takenBackIn">,
) {
  const delegations = new Map<string, Delegation>();
  const listeners = new Set<() => void>();

  /** A result goes with the turn that has brought it, and with the one that had ordered that. */
  function whyGone(child: StoredAgentSession, { executionRunId = "", callId = "" }: DelegationResult) {
    const ofParent = sessions.takenBackIn(parentOf(child) ?? child.id, "conversation");
    if (sessions.takenBackIn(child.id, "conversation").runIds.has(executionRunId)) return RESULT_TAKEN_BACK;
    return ofParent.callIds.has(callId) ? ORDER_TAKEN_BACK : undefined;
  }

  /** What has come of a child's work, as far as that stands. */
  function resultOf(child: StoredAgentSession): Pick<Delegation, "status" | "resultSummary"> {
    const { id, delegationStatus = "running", delegationResult: last } = child;
    const stored = delegationStatus === "running" ? "interrupted" : (delegationStatus as DelegationStatus);
    if (!last) return { status: stored, resultSummary: undefined };
    const result = [last, last.former].find((each) => each && !whyGone(child, each));
    if (!result) return { status: "interrupted", resultSummary: whyGone(child, last) };
    const { summary, status = stored, executionRunId = "" } = result;
    const areFilesGone = sessions.takenBackIn(id, "files").runIds.has(executionRunId);
    return {
      status,
      resultSummary: areFilesGone ? `${summary}\n\n${FILES_TAKEN_BACK}` : summary || undefined,
    };
  }

  /** Whatever its record says, an earlier host has taken its turn along. */
  function restored(session: StoredAgentSession, id: string, parentId: string): Delegation {
    const { delegationRelation, delegationResult, sourceRunId, createdAt, updatedAt } = session;
    const { callId, unread } = session.delegationTakenBack ?? {};
    return {
      id,
      parentId,
      childId: session.id,
      isSubtask: delegationRelation !== "independent",
      ...resultOf(session),
      sourceRunId: sourceRunId ?? undefined,
      startedAt: createdAt,
      completedAt: updatedAt,
      isKnown: !delegationResult?.isUntold,
      isHeldBack: delegationResult?.isUntold === true,
      isOfEarlierHost: true,
      callId: callId ?? delegationResult?.callId,
      ...(callId !== undefined && { unread, takenBack: { wasRunning: true, wasKnown: false } }),
      blockedEvents: [],
    };
  }

  /** Of this host's life. It costs nothing, so every turn's end may ask. */
  const current = (parentId: string) =>
    [...delegations.values()].filter(
      ({ parentId: id, childId }) => id === parentId && sessions.getSession(childId) !== undefined,
    );

  /** All delegations of the parent, those of earlier hosts too. */
  function all(parentId: string): Delegation[] {
    for (const session of sessions.listSessions(true)) {
      const id = session.sourceDelegationId;
      if (id && !delegations.has(id) && parentOf(session) === parentId) {
        delegations.set(id, restored(session, id, parentId));
      }
    }
    return current(parentId);
  }

  /** Those of which the parent's agent knows: the turn that had others made is taken back. */
  function known(parentId: string): Delegation[] {
    const { callIds, runIds } = sessions.takenBackIn(parentId, "conversation");
    return all(parentId).filter(({ childId, madeBy = "" }) => {
      const { sourceRunId } = sessions.getSession(childId) ?? {};
      return !callIds.has(madeBy) && !runIds.has(sourceRunId ?? "");
    });
  }

  /** In a child's record, for the next host. */
  function note(childId: string, patch: Partial<StoredAgentSession>): void {
    if (sessions.getSession(childId)) sessions.updateSession(childId, patch, { inPassing: true, isSoon: true });
  }

  return {
    note,
    /** Whether the parent has heard how it has ended. */
    noteKnown(delegation: Delegation, isKnown: boolean): void {
      delegation.isKnown = isKnown;
      const { delegationResult: result } = sessions.getSession(delegation.childId) ?? {};
      if (result && Boolean(result.isUntold) === isKnown)
        note(delegation.childId, { delegationResult: { ...result, isUntold: !isKnown } });
    },
    current,
    all,
    known,
    resultOf,
    /** Also of a child that an earlier host has left, as long as its parent knows of it. */
    knownChild(child: StoredAgentSession): Delegation | undefined {
      const parentId = parentOf(child);
      const isDelegated = child.sourceDelegationId && parentId;
      return isDelegated ? known(parentId).find(({ childId }) => childId === child.id) : undefined;
    },
    running: () => [...delegations.values()].filter(isRunning),
    ofChild: (childId: string) => [...delegations.values()].find((each) => each.childId === childId),
    find: (id: string) => delegations.get(id),
    findBlocked(eventId: string) {
      for (const delegation of delegations.values()) {
        const event = delegation.blockedEvents.find(({ id }) => id === eventId);
        if (event) return { delegation, event };
      }
      return undefined;
    },
    add: (delegation: Delegation) => void delegations.set(delegation.id, delegation),

    block(delegation: Delegation, event: BlockedEvent): void {
      if (delegation.blockedEvents.some(({ id }) => id === event.id)) return;
      const answered = delegation.blockedEvents.filter((each) => !isOpen(each)).slice(-MOST_ANSWERED);
      delegation.blockedEvents = [...answered, ...delegation.blockedEvents.filter(isOpen), event];
    },
    /** Something that a parent may wait for. */
    changed: () => [...listeners].forEach((listener) => listener()),
    onChange(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
