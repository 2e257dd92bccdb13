/**
 * An agent hands parts of its task to child sessions, which work on its files, and hears how they get on. What must
 * outlive the host stands in the children's records. An idle parent is woken once for each question and once when all
 * have ended. It can allow its child only what it may do itself unasked. Children on some runtimes are programs, so
 * they stand in line.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { WorkTime } from "@riziro/agent-core/run-limits";
import { messageOf } from "@riziro/shared";
import type { ApprovalEvent, PersonRequest } from "@riziro/shared/messages";
import { byKind } from "@riziro/shared/permissions";
import type { TurnCompanion } from "../runs";
import { createCollaborationTools } from "./agent-tools";
import { createDelegationRecords, isOpen, isRunning, parentOf, type BlockedEvent, type Delegation } from "./records";
import { createPlan } from "./plan";
import type { News, SessionFork, SessionRewind, StoredAgentSession } from "../../workplace/sessions";
import type { DelegationPorts } from "./ports";
import { BROUGHT_BACK, interruptionNotice, newsOfCutOff, newsOfLeftWithSource, newsOfStopped } from "./texts";
import { createViews } from "./views";
import { waitForDelegations } from "./waiting";
import { createWakeUps } from "./wake-ups";
import { createWorkers, isDelegated } from "./workers";

export type { DelegationPorts };
export type Delegations = ReturnType<typeof createDelegations>;

const LONGEST_END_MS = 60_000;
const LOOK_MS = 1_000;
const NEVER = new AbortController().signal;

const asksPerson = (delegation: Delegation) => isRunning(delegation) && delegation.blockedEvents.some(isOpen);

export function createDelegations(ports: DelegationPorts) {
  const { sessions, runs } = ports;
  const records = createDelegationRecords(sessions);
  const plan = createPlan(ports);
  const { wakeParent, spokenTo, holdBack, tellChanged, noteRead, takeHeldBack } = createWakeUps(ports, records);
  let isClosed = false;
  const workers = createWorkers(ports, records, plan, ({ parentId }) => !isClosed && wakeParent(parentId));
  const parts = { ...ports, records, workers, noteRead, views: createViews(ports, workers.isInLine) };

  /** By parent, the children of an earlier host of which its agent has not heard. */
  const cutOff = new Map<string, StoredAgentSession[]>();
  const subtasksOf = (parentId: string) => records.current(parentId).filter(({ isSubtask }) => isSubtask);

  function stopChildren(parentId: string): void {
    // What the person has begun in a child themselves is no work of the parent's.
    const running = subtasksOf(parentId).filter(
      (each) => isRunning(each) && each.cancelRequested === undefined && !each.isWithPerson,
    );
    for (const delegation of running) workers.stop(delegation, "parent_cancel");
    if (running.length > 0) console.info(`[协作] 已级联停止 ${running.length} 个协作子会话 (父会话: ${parentId})`);
  }

  function stoppedOf(parentId: string): News[] {
    const stopped = subtasksOf(parentId).filter(
      ({ status, isKnown, isStoppedByPerson, cancelRequested }) =>
        // A child that was just done has something to tell.
        !["running", "completed"].includes(status) &&
        !isKnown &&
        (isStoppedByPerson || cancelRequested === "parent_cancel"),
    );
    for (const delegation of stopped) records.noteKnown(delegation, true);
    return newsOfStopped(
      stopped.map(({ id: delegationId, childId, callId, isStoppedByPerson }) => {
        return { delegationId, callId, isStoppedByPerson, title: sessions.getSession(childId)?.title ?? "" };
      }),
    );
  }

  function goOnWithTask(child: StoredAgentSession, runId: string) {
    const delegation = records.knownChild(child);
    const tellParent = delegation?.isSubtask ? workers.goOnWithPerson(delegation, runId) : undefined;
    if (!delegation || !tellParent) return undefined;
    const { parentId } = delegation;
    cutOff.set(parentId, cutOff.get(parentId)?.filter(({ id }) => id !== child.id) ?? []);
    return tellParent;
  }

  const companion: TurnCompanion = {
    name: "协作",
    takeNews(parentId) {
      const children = cutOff.get(parentId) ?? [];
      cutOff.delete(parentId);
      return [...newsOfCutOff(children), ...stoppedOf(parentId), ...takeHeldBack(parentId)];
    },
    callOff(sessionId) {
      const delegation = records.ofChild(sessionId);
      return delegation !== undefined && workers.callOff(delegation);
    },
    begin({ session, request: { initiator, taskNotice }, runId, isWord, stop }) {
      const { id } = session;
      if (initiator !== "delegation" && !taskNotice) spokenTo(id);
      stop.addEventListener("abort", () => stopChildren(id), { once: true });
      const tellParent = isWord ? goOnWithTask(session, runId) : undefined;
      return {
        answered: () => wakeParent(id),
        end(completion) {
          tellParent?.(completion);
          void runs.ownerOf(id)?.released.then(() => wakeParent(id));
        },
      };
    },
  };

  async function bringBack(delegation: Delegation, { wasRunning, wasKnown }: NonNullable<Delegation["takenBack"]>) {
    const { id, parentId, callId } = delegation;
    if (!wasRunning) {
      records.noteKnown(delegation, wasKnown);
      workers.readAgain(delegation);
      return wakeParent(parentId);
    }
    delegation.isReturning = true;
    // The child may still be on its way to the end.
    await waitForDelegations(records, [delegation], { count: 1, timeoutMs: LONGEST_END_MS, signal: NEVER });
    delegation.isReturning = false;
    if (isClosed || delegation.takenBack) return;
    try {
      workers.continueWith(delegation, BROUGHT_BACK, callId!);
    } catch (error) {
      console.warn(`[协作] 恢复的对话派出的子会话未能继续: delegationId=${id}`, error);
      const title = sessions.getSession(delegation.childId)?.title ?? id;
      sessions.appendMessages(parentId, [interruptionNotice(`子会话“${title}”未能继续：${messageOf(error)}`)]);
      wakeParent(parentId);
    }
  }

  // What was ordered in a part of the conversation that is taken back is not wanted, until that part is there again.
  function followHistory({ sessionId: parentId, conversation }: SessionRewind): void {
    if (!conversation) return;
    const delegations = records.all(parentId).filter(({ isSubtask }) => isSubtask);
    if (delegations.length === 0) return;
    const { callIds: kept } = conversation;
    for (const delegation of delegations) {
      const { callId, takenBack, isKnown: wasKnown, cancelRequested } = delegation;
      if (callId === undefined) continue;
      if (kept.has(callId)) {
        delegation.takenBack = undefined;
        if (!takenBack) continue;
        if (takenBack.wasRunning) records.note(delegation.childId, { delegationTakenBack: undefined });
        void bringBack(delegation, takenBack);
      } else if (!takenBack) {
        const wasRunning = isRunning(delegation) && cancelRequested === undefined;
        delegation.takenBack = { wasRunning, wasKnown };
        if (isRunning(delegation)) workers.stop(delegation, "parent_cancel");
        else workers.readAgain(delegation);
        records.noteKnown(delegation, true);
        // The host may be another one by the time that the order is there again.
        const { unread } = delegation;
        if (wasRunning)
          records.note(delegation.childId, { delegationTakenBack: { callId, ...(unread && { unread }) } });
      }
    }
  }

  /** The person has taken back what a child had done, or has it there again. */
  function followChild({ sessionId, turns }: SessionRewind): void {
    const child = sessions.getSession(sessionId);
    const { executionRunId, former } = child?.delegationResult ?? {};
    const runIds = [executionRunId, former?.executionRunId];
    if (!child || !runIds.some((id) => id && turns.runIds.includes(id))) return;
    const delegation = records.knownChild(child);
    if (!delegation) return;
    workers.readAgain(delegation);
    if (delegation.isSubtask && delegation.isKnown) tellChanged(delegation);
    plan.changed(delegation.parentId, delegation.id, delegation.status);
  }

  /** Sessions that stood on their own go on as the person's: without a parent nobody could say what they may do. */
  async function releaseIndependent(parentId: string): Promise<void> {
    for (const session of sessions.listSessions(true)) {
      if (session.sourceSessionId !== parentId || session.parentSessionId) continue;
      sessions.updateSession(session.id, NO_DELEGATION, { inPassing: true });
    }
  }
  /** Children go on with their work for the session that has sent them out. */
  function passOn({ sourceSessionId, newSessionId, callIds }: SessionFork): void {
    const open = subtasksOf(sourceSessionId).filter(
      ({ callId = "", isKnown, status }) => callIds.has(callId) && (status === "running" || !isKnown),
    );
    const news = open.map(({ id: delegationId, childId, callId }) => {
      return { delegationId, callId, title: sessions.getSession(childId)?.title ?? "" };
    });
    sessions.news.add(newSessionId, ...newsOfLeftWithSource(news));
  }

  sessions.addSessionData({
    kind: "委派",
    onMove: "stays",
    remove: ({ id }) => releaseIndependent(id),
    onFork: passOn,
    comesFrom: {
      turns: "noted with them",
      follow(rewind) {
        followChild(rewind);
        followHistory(rewind);
      },
    },
  });

  return {
    companion,
    stopChildren,
    /** The session is to rest: its children stop, and nothing of theirs wakes it. Its next turn is told of them. */
    callOffChildren(parentId: string): void {
      holdBack(parentId);
      stopChildren(parentId);
    },
    /** Whether the session has shared out work that still goes on: its own task waits for that. */
    isSharing: (sessionId: string): boolean => subtasksOf(sessionId).some(isRunning),
    /** Until its children have ended, and it has made something of what they brought; when the time is over they are stopped. */
    async childrenEnded(parentId: string, time: WorkTime): Promise<void> {
      if (subtasksOf(parentId).length === 0) return;
      // Between the end of the last child and the turn that hears of it there is a moment.
      for (let calmLooks = 0; calmLooks < 2 && !isClosed; calmLooks++) {
        if (subtasksOf(parentId).some(isRunning) || !runs.isReady(parentId)) calmLooks = -1;
        if (time.whyOver(subtasksOf(parentId).some(asksPerson))) return stopChildren(parentId);
        await delay(LOOK_MS);
      }
    },
    /** A child has none: what it cannot do alone goes back to its parent. */
    toolsFor: ({ sessionId }: { sessionId: string }) =>
      isDelegated(sessions.getSession(sessionId)) ? [] : createCollaborationTools(sessionId, parts),

    /** What sessions ask of the person, and that it has been answered. */
    hearRequest(sessionId: string, event: ApprovalEvent): void {
      const delegation = records.ofChild(sessionId);
      // The person is there, and answers.
      if (!delegation || !isRunning(delegation) || delegation.isWithPerson) return;
      if (event.type === "asked") {
        records.block(delegation, blockedEventOf(event.request));
        records.changed();
        if (delegation.isSubtask) wakeParent(delegation.parentId);
      } else if (event.type === "settled") {
        const answered = delegation.blockedEvents.find(({ id }) => id === event.requestId);
        if (answered) answered.resolvedAt ??= Date.now();
      }
    },

    /** At the quit: nobody is woken, and nothing begins. */
    close(): void {
      isClosed = true;
      workers.close();
    },

    /** An earlier host has ended before its children. Nobody goes on, and both the person and the agent are told. */
    settleInterrupted(): void {
      for (const session of sessions.listSessions(true)) {
        const { id, delegationStatus, sourceDelegationId } = session;
        if (delegationStatus !== "running" || records.ofChild(id)) continue;
        sessions.updateSession(id, { delegationStatus: "interrupted" }, { inPassing: true });
        const parentId = parentOf(session);
        if (!sourceDelegationId || !parentId) continue;
        plan.changed(parentId, sourceDelegationId, "interrupted");
        if (session.parentSessionId && !session.delegationTakenBack)
          cutOff.set(parentId, [...(cutOff.get(parentId) ?? []), session]);
      }
      // Those that are known here wait for their parent's next turn.
      for (const session of sessions.listSessions(true))
        if (session.delegationResult?.isUntold) records.knownChild(session);
      for (const [parentId, children] of cutOff) {
        if (!sessions.getSession(parentId)) continue;
        const message = `${children.length} 个子会话因 Riziro 退出而中断；发送消息即可继续`;
        sessions.appendMessages(parentId, [interruptionNotice(message)]);
        sessions.updateSession(parentId, { completedButUnconfirmed: true }, { inPassing: true });
      }
    },
  };
}

const NO_DELEGATION = {
  sourceSessionId: undefined,
  sourceRunId: undefined,
  rootSessionId: undefined,
  sourceDelegationId: undefined,
  delegationRelation: undefined,
  delegationStatus: undefined,
  delegationDepth: undefined,
};

const blockedEventOf = (request: PersonRequest): BlockedEvent => ({
  id: request.requestId,
  runId: request.runId,
  createdAt: Date.now(),
  ...whatIsAsked(request),
});
const whatIsAsked = byKind<Pick<BlockedEvent, "kind" | "questions" | "toolName" | "call" | "plan">>({
  question: ({ questions }) => ({ kind: "ask_user", questions }),
  permission: ({ toolName, command, description }) => ({ kind: "permission", toolName, call: command ?? description }),
  plan: ({ plan }) => ({ kind: "plan", plan }),
});
