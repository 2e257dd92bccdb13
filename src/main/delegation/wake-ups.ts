/** An idle parent goes on when all its children have ended, or when one of them waits for an answer. Once for each. */
import { randomUUID } from "node:crypto";
import type { TaskReturnReference } from "@riziro/shared/messages";
import type { StoredAgentSession } from "../sessions";
import { isOpen, isRunning, type Delegation, type DelegationBook } from "./book";
import type { DelegationPorts } from "./ports";
import { buildBlockedMessage, buildDelegationsFinishedMessage, formatBlockedEventBlock, NO_SUMMARY } from "./texts";
import { messageOf } from "./workers";

interface News {
  message: string;
  /**
   * Its id becomes the source of the task that the parent is started with.
   */
  about: Delegation;
  taskReturnReferences?: TaskReturnReference[];
  /** Whether the parent has heard of it. */
  mark(isHeard: boolean): void;
}

export function createWakeUps({ sessions, runs }: Pick<DelegationPorts, "sessions" | "runs">, book: DelegationBook) {
  // The title is empty when the child's session cannot be found.
  const titleOf = ({ childId }: Delegation) => sessions.getSession(childId)?.title ?? "";

  // While one subtask is running, only open questions count as news. With two ended and one
  // running without a question, the parent hears nothing yet, and the two ends are told once the
  // third has stopped.
  function newsFor(parentId: string): News | undefined {
    const subtasks = book.current(parentId).filter(({ isSubtask }) => isSubtask);
    const running = subtasks.filter(isRunning);
    if (running.length === 0) return newsOfEnds(subtasks);
    // An event that has been told carries `toldAt` and drops out here, which keeps a second
    // wake-up from repeating it.
    const waiting = running.flatMap((delegation) =>
      delegation.blockedEvents
        .filter((event) => isOpen(event) && event.toldAt === undefined)
        .map((event) => ({ delegation, event })),
    );
    if (waiting.length === 0) return undefined;
    // The order of these fields matters. `about` takes the first entry in the book's order, then
    // the message sorts `waiting` in place, and the references follow the sorted list. With events
    // created at 30 and 10, `about` belongs to 30 while message and references begin with 10.
    return {
      about: waiting[0]!.delegation,
      message: buildBlockedMessage(
        waiting
          .sort((one, other) => one.event.createdAt - other.event.createdAt)
          .map(({ delegation, event }) => formatBlockedEventBlock(event, delegation.id, titleOf(delegation))),
      ),
      taskReturnReferences: waiting.map(({ delegation, event: { questions, toolName, call, plan } }) => ({
        ...{ sessionId: delegation.childId, title: titleOf(delegation), status: "running" },
        summary:
          questions?.map(({ question }) => question).join("\n") ?? plan ?? [toolName, call].filter(Boolean).join("："),
      })),
      // Clearing `toldAt` puts the event back among those that `newsFor` finds.
      mark: (isHeard) => waiting.forEach(({ event }) => (event.toldAt = isHeard ? Date.now() : undefined)),
    };
  }

  function newsOfEnds(subtasks: Delegation[]): News | undefined {
    // A cancelled subtask is no news. If there is nothing else, or no subtask at all, the parent
    // is left alone.
    const unknown = subtasks.filter(({ isKnown, status }) => !isKnown && status !== "cancelled");
    if (unknown.length === 0) return undefined;
    const ended = unknown.map((delegation) => ({
      ...{ delegationId: delegation.id, title: titleOf(delegation), status: delegation.status },
      sessionId: delegation.childId,
      summary:
        delegation.status === "failed"
          ? (delegation.error ?? "子会话执行失败。")
          : (delegation.resultSummary ?? NO_SUMMARY),
    }));
    return {
      about: unknown[0]!,
      message: buildDelegationsFinishedMessage(ended),
      taskReturnReferences: ended.map(({ delegationId: _, ...reference }) => reference),
      // Marks just the delegations in this message. One that ends later keeps its own `isKnown`
      // and is told another time.
      mark: (isHeard) => unknown.forEach((delegation) => (delegation.isKnown = isHeard)),
    };
  }

  // The first reason that applies is the one logged; undefined means that the parent can go on
  // now.
  const reasonToWait = ({ id, channelId, stoppedByUser }: StoredAgentSession) =>
    !channelId
      ? "parent_channel_missing"
      : stoppedByUser
        ? "parent_stopped"
        : runs.ownerOf(id)
          ? "parent_active"
          : undefined;

  /** Whatever cannot be said now is said when the parent's turn has ended. */
  return function wakeParent(parentId: string): void {
    const parent = sessions.getSession(parentId);
    const news = parent && newsFor(parentId);
    if (!news) return;
    const reason = reasonToWait(parent);
    // Returns before anything is marked, so the same news is found again at the next call.
    if (reason) return console.info(`[协作] 父会话暂不续跑: ${JSON.stringify({ parentSessionId: parentId, reason })}`);
    const { message: userMessage, about, taskReturnReferences } = news;
    // Marked before the delivery has settled: a second call in the meantime would otherwise find
    // the same news and start the parent twice.
    news.mark(true);
    runs
      .deliver(
        {
          ...{ sessionId: parentId, userMessage, triggerId: randomUUID(), triggeredBy: "delegation" },
          ...{ messageAuthor: { type: "system" }, taskReturnReferences },
          taskOrigin: { actor: { type: "system" }, source: { type: "task", id: about.id } },
          taskAuthorization: { kind: "inherited", sourceRef: { type: "session", id: parentId } },
        },
        { source: "delegation" },
      )
      .catch((error: unknown) => {
        // The delivery failed, so the news counts as unheard again and a later call can tell it.
        // Nothing here tries again by itself.
        news.mark(false);
        console.error(`[协作] 父会话未能续跑: parentSessionId=${parentId}; ${messageOf(error)}`);
      });
  };
}
