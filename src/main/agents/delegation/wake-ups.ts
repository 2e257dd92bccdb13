/** An idle parent goes on when all its children have ended, or when one of them waits for an answer. Once for each. */
import { randomUUID } from "node:crypto";
import { hasFailedForNow, restBeforeAttempt } from "@riziro/agent-core/errors";
import { messageOf } from "@riziro/shared";
import type { RunCompletion, TaskReturnReference } from "@riziro/shared/messages";
import type { News, StoredAgentSession } from "../../workplace/sessions";
import { isOpen, isRunning, type Delegation, type DelegationRecords } from "./records";
import type { DelegationPorts } from "./ports";
import {
  buildBlockedMessage,
  buildDelegationsFinishedMessage,
  formatBlockedEventBlock,
  interruptionNotice,
  newsOfChanged,
  newsOfHeldBack,
  NO_SUMMARY,
} from "./texts";

interface WakeUpCall {
  message: string;
  /** What of it is still to be told when the message goes with a rewind. */
  lasting: readonly News[];
  about: Delegation;
  taskReturnReferences?: TaskReturnReference[];
  /** Whether the parent has heard of it. */
  mark(isHeard: boolean): void;
}

/** Each time the parent may hand out new work, and so be woken again. */
const MOST_IN_A_ROW = 50;
const REST = `子会话已连续 ${MOST_IN_A_ROW} 次唤醒 Agent，先停在这里；发送消息即可继续`;
const LIMIT = "已达到运行上限，子会话的结果先放在这里；发送消息即可继续";
const LOCKED_WAIT_MS = 1000;
const NO_NETWORK_WAIT_MS = 60_000;

type WakeUpPorts = Pick<DelegationPorts, "sessions" | "runs" | "whyUnreachable" | "pursuesGoal">;

export function createWakeUps(
  { sessions, runs, whyUnreachable, pursuesGoal }: WakeUpPorts,
  records: DelegationRecords,
) {
  /** By parent, how often it was woken since somebody else has spoken to it. */
  const inARow = new Map<string, number>();
  /** By parent, how often its provider did not answer when it was woken, and whether it still rests from that. */
  const rests = new Map<string, { attempt: number; isOver: boolean }>();
  /** Parents whose person was told why they rest. */
  const atLimit = new Set<string>();
  const titleOf = ({ childId }: Delegation) => sessions.getSession(childId)?.title ?? "";

  function newsFor(parentId: string): WakeUpCall | undefined {
    const subtasks = records.current(parentId).filter(({ isSubtask }) => isSubtask);
    if (subtasks.some(({ isReturning }) => isReturning)) return undefined;
    const running = subtasks.filter(isRunning);
    if (running.length === 0) return newsOfEnds(subtasks);
    const waiting = running.flatMap((delegation) =>
      delegation.blockedEvents
        .filter((event) => isOpen(event) && event.toldAt === undefined)
        .map((event) => ({ delegation, event })),
    );
    if (waiting.length === 0) return undefined;
    return {
      about: waiting[0]!.delegation,
      // Whoever still waits for an answer says so when the parent looks.
      lasting: [],
      message: buildBlockedMessage(
        waiting
          .sort((one, other) => one.event.createdAt - other.event.createdAt)
          .map(({ delegation, event }) => formatBlockedEventBlock(event, delegation.id, titleOf(delegation))),
      ),
      taskReturnReferences: waiting.map(({ delegation, event: { questions, toolName, call, plan } }) => ({
        sessionId: delegation.childId,
        title: titleOf(delegation),
        status: "running",
        summary:
          questions?.map(({ question }) => question).join("\n") ?? plan ?? [toolName, call].filter(Boolean).join("："),
      })),
      mark: (isHeard) => waiting.forEach(({ event }) => (event.toldAt = isHeard ? Date.now() : undefined)),
    };
  }

  const resultOf = (delegation: Delegation) => ({
    callId: delegation.callId,
    delegationId: delegation.id,
    title: titleOf(delegation),
    status: delegation.status,
    ...(delegation.isStoppedByPerson && { isStoppedByPerson: true }),
    ...(delegation.isWithPerson && { isWithPerson: true }),
    sessionId: delegation.childId,
    summary:
      delegation.status === "failed"
        ? (delegation.error ?? "子会话执行失败。")
        : (delegation.resultSummary ?? NO_SUMMARY),
  });

  function newsOfEnds(subtasks: Delegation[]): WakeUpCall | undefined {
    const unknown = subtasks.filter(
      ({ isKnown, isHeldBack, status }) => !isKnown && !isHeldBack && status !== "cancelled",
    );
    // A person who has stopped all these children knows of it, and wants nobody to go on.
    if (unknown.every(({ isStoppedByPerson }) => isStoppedByPerson)) return undefined;
    const ended = unknown.map(resultOf);
    return {
      about: unknown[0]!,
      lasting: newsOfHeldBack(ended),
      message: buildDelegationsFinishedMessage(ended),
      taskReturnReferences: ended.map(({ sessionId, title, status, summary }) => ({
        sessionId,
        title,
        status,
        summary,
      })),
      mark: (isHeard) => unknown.forEach((delegation) => records.noteKnown(delegation, isHeard)),
    };
  }

  const reasonToWait = ({ id, channelId, stoppedByUser }: StoredAgentSession) =>
    !channelId
      ? "parent_channel_missing"
      : stoppedByUser
        ? "parent_stopped"
        : !(runs.ownerOf(id)?.isWaiting ?? true)
          ? "parent_active"
          : undefined;

  function heard(parentId: string, news: WakeUpCall, completion: RunCompletion): void {
    if (completion.backgroundTasksPending) return;
    const attempt = (rests.get(parentId)?.attempt ?? 0) + 1;
    rests.delete(parentId);
    const rest = completion.outcomeStatus === "failed" && hasFailedForNow(completion) && restBeforeAttempt(attempt);
    if (!rest) return;
    news.mark(false);
    const resting = { attempt, isOver: false };
    rests.set(parentId, resting);
    setTimeout(() => void endRest(parentId, resting), rest).unref();
    const message = `约 ${Math.round(rest / 60_000)} 分钟后自动再试，也可以发送消息继续`;
    sessions.appendMessages(parentId, [interruptionNotice(message)]);
  }

  /** A night without a network uses up no attempts. */
  async function endRest(parentId: string, resting: { isOver: boolean }): Promise<void> {
    const { channelId } = sessions.getSession(parentId) ?? {};
    const isUnreachable = channelId && (await whyUnreachable(channelId)) !== undefined;
    // Somebody has spoken with it.
    if (rests.get(parentId) !== resting) return;
    if (isUnreachable) return void setTimeout(() => void endRest(parentId, resting), NO_NETWORK_WAIT_MS).unref();
    resting.isOver = true;
    wakeParent(parentId);
  }

  const failed = (parentId: string, error: unknown): void =>
    console.error(`[协作] 父会话未能续跑: parentSessionId=${parentId}; ${messageOf(error)}`);

  /** The parent hears of its children at the end of the turn that the person's next message begins. */
  function tellOfLimit(parentId: string): void {
    if (atLimit.has(parentId)) return;
    atLimit.add(parentId);
    sessions.appendMessages(parentId, [interruptionNotice(LIMIT)]);
  }

  /** Nobody waits for it who could be told that the sessions cannot be read. */
  function wakeParent(parentId: string): void {
    try {
      wake(parentId);
    } catch (error) {
      failed(parentId, error);
    }
  }

  /** Whatever cannot be said now is said when the parent's turn has ended. */
  function wake(parentId: string): void {
    const parent = sessions.getSession(parentId);
    const news = parent && newsFor(parentId);
    if (!news) return;
    const reason = reasonToWait(parent);
    if (reason) return console.info(`[协作] 父会话暂不续跑: ${JSON.stringify({ parentSessionId: parentId, reason })}`);
    // A rewind, a fork or a move has the session, and no turn's end will follow.
    if (!runs.isReady(parentId)) return void setTimeout(wakeParent, LOCKED_WAIT_MS, parentId).unref();
    if (rests.get(parentId)?.isOver === false) return;
    if (runs.isAtLimit(parentId)) return tellOfLimit(parentId);
    const count = (inARow.get(parentId) ?? 0) + 1;
    if (count > MOST_IN_A_ROW + 1) return;
    inARow.set(parentId, count);
    if (count > MOST_IN_A_ROW) return sessions.appendMessages(parentId, [interruptionNotice(REST)]);
    const { message: userMessage, about, lasting, taskReturnReferences } = news;
    news.mark(true);
    const uuid = randomUUID();
    // The goal goes on after it, or tells of its own end.
    const actor = { type: "system" as const, ...(pursuesGoal(parentId) && { id: "goal" }) };
    runs
      .deliver(
        {
          sessionId: parentId,
          uuid,
          userMessage,
          triggerId: randomUUID(),
          initiator: "delegation",
          messageAuthor: { type: "system" },
          taskReturnReferences,
          taskOrigin: { actor, source: { type: "task", id: about.id } },
          taskAuthorization: { kind: "inherited", sourceRef: { type: "session", id: parentId } },
        },
        { source: "delegation", onComplete: (completion) => heard(parentId, news, completion) },
      )
      .then(() => sessions.news.noteTold(parentId, uuid, ...lasting))
      .catch((error: unknown) => {
        news.mark(false);
        failed(parentId, error);
      });
  }
  return {
    wakeParent,
    /** What the parent does not know yet wakes it no more, now or after a rest. */
    holdBack(parentId: string): void {
      rests.delete(parentId);
      for (const delegation of records.current(parentId))
        delegation.isHeldBack = delegation.isSubtask && !delegation.isKnown;
    },
    /** What the parent had heard of this child holds no more, or holds again. */
    tellChanged: (delegation: Delegation): void =>
      sessions.news.add(delegation.parentId, ...newsOfChanged([resultOf(delegation)])),
    /** A call of the parent's has brought the result. It is told again when that call goes. */
    noteRead(delegation: Delegation): void {
      records.noteKnown(delegation, true);
      sessions.news.noteRead(delegation.parentId, ...newsOfHeldBack([resultOf(delegation)]));
    },
    takeHeldBack(parentId: string): News[] {
      const heldBack = records
        .current(parentId)
        .filter((each) => each.isHeldBack && !each.isKnown && !isRunning(each) && each.status !== "cancelled");
      for (const delegation of heldBack) records.noteKnown(delegation, true);
      return newsOfHeldBack(heldBack.map(resultOf));
    },
    spokenTo(parentId: string): void {
      inARow.delete(parentId);
      atLimit.delete(parentId);
      rests.delete(parentId);
    },
  };
}
