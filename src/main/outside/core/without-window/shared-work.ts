/**
 * What phones and the chats of messengers do with this desktop's sessions. While a Core on this machine has them it is asked
 * as a page would ask it; what is only read lies on the same disk.
 */
import type { AgentSendRequest, GoalProposal } from "@riziro/shared/messages";
import { requestsIn } from "@riziro/shared/permissions";
import type { Approvals } from "../../../agents/approvals";
import type { Chat } from "../../../models/chat";
import type { PersonActions, Runs, SessionOwner, TurnListener } from "../../../agents/runs";
import type { NewSession, Sessions, StoredAgentSession } from "../../../workplace/sessions";
import type { Core } from "..";
import { answerOn, both, followApprovals, goAlong, ownerOn } from "./work-on-core";

/** The same operations, for who can wait for the answer. */
type Patient<Part> = {
  /**
   * Each function keeps its arguments and may answer at once or by a promise. Awaited keeps an
   * answer that is a promise already from being wrapped twice. Parts that are not functions stay
   * as they are.
   */
  [Name in keyof Part]: Part[Name] extends (...args: infer Args) => infer Answer
    ? (...args: Args) => Answer | Promise<Awaited<Answer>>
    : Part[Name];
};

/**
 * These come unchanged from this desktop's own sessions, whichever side has the data.
 */
type Readings =
  | "listWorkspaces"
  | "getWorkspace"
  | "listSessions"
  | "getSession"
  | "followNews"
  | "foldersOf"
  | "isOwnState"
  | "readMessages"
  | "readPage"
  | "withWholeTexts";

/** What both sides can do, and no more. */
interface SessionChanges {
  /**
   * The Core's way of creating passes on neither a draft nor extra fields, so they cannot be
   * wished for here.
   */
  createSession(wanted?: Omit<NewSession, "draft" | "fields">): StoredAgentSession;
  renameSession(id: string, title: string): unknown;
  archiveSession(id: string, isArchived: boolean): unknown;
  deleteSession(id: string): Promise<unknown>;
  pinSession(id: string, isPinned: boolean): unknown;
  chooseModel(id: string, channelId: string, modelId: string): unknown;
  /** The person has seen what came of it. */
  confirmDone(id: string): unknown;
}
export type SharedSessions = Pick<Sessions, Readings> & Patient<SessionChanges>;
export type SharedPerson = Pick<PersonActions, "send" | "stop"> &
  Patient<Pick<PersonActions, "pendingRequests" | "answer" | "join" | "setPermissionMode" | "setEffort">>;
export interface SharedRuns extends Pick<Runs, "follow" | "isRunning" | "findRunByTrigger" | "runUnattended" | "stop"> {
  /** However the session stands: a running agent reads it next, one that is ending is waited for. */
  deliver(message: TextMessage, options: { interrupt: boolean; signal: AbortSignal }): Promise<void>;
  ownerOf(sessionId: string): Pick<SessionOwner, "isWaiting" | "isStopping" | "released"> | undefined;
}
/** What the person has written, and for which model. */
export type TextMessage = Pick<AgentSendRequest, "sessionId" | "userMessage" | "channelId" | "modelId"> & {
  /**
   * Required here, so a message has its id before it is known which side takes it.
   */
  uuid: string;
};
export type SharedWork = ReturnType<typeof shareWork>;

export interface SharedGoals {
  proposals(): readonly GoalProposal[] | Promise<readonly GoalProposal[]>;
  answerProposal(id: string, isAccepted: boolean): boolean | Promise<boolean>;
}

interface Own {
  sessions: Sessions;
  runs: Runs;
  approvals: Pick<Approvals, "follow">;
  chat: Pick<Chat, "followReplies">;
  goals: SharedGoals;
}

/**
 * Builds one set of operations over two sides. A change is a pair given to either, first this
 * desktop's own way and then the Core's, while subscriptions join the two with both.
 */
export function shareWork(
  { sessions, runs, approvals, chat, goals }: Own,
  { localCore, hasData, either }: Pick<Core, "localCore" | "hasData" | "either">,
) {
  const { person } = runs;
  // The id must belong to a session that the own store can find. For another one the result is
  // undefined despite the type, and reading a field of it throws.
  const known = (id: string) => sessions.getSession(id)!;

  // The spread has to come first, so that the operations named after it replace the own ones.
  const sharedSessions: SharedSessions = {
    ...sessions,
    createSession: either(
      sessions.createSession,
      async ({ title, channelId, workspaceId, modelId, presetId, agentRuntime } = {}) => {
        const made = await localCore.ask("agent:create-session", title, channelId, workspaceId, modelId, presetId);
        const isOther = agentRuntime && agentRuntime !== made.agentRuntime;
        // The call that creates a session carries no runtime, so a wished one that differs is set
        // by a second request. It is awaited before the session is read back.
        if (isOther) await localCore.ask("agent:update-session-agent-runtime", made.id, agentRuntime);
        return known(made.id);
      },
    ),
    renameSession: either(sessions.renameSession, (id, title) =>
      localCore.ask("agent:update-title", id, String(title)),
    ),
    archiveSession: either(
      sessions.archiveSession,
      async (id, isArchived) => isArchived !== Boolean(known(id).archived) && localCore.ask("agent:toggle-archive", id),
    ),
    pinSession: either(
      (id, pinned) => sessions.updateSession(id, { pinned }, { touchUpdatedAt: false }),
      async (id, isPinned) => isPinned !== Boolean(known(id).pinned) && localCore.ask("agent:toggle-pin", id),
    ),
    chooseModel: either(
      (id, channelId, modelId) => sessions.updateSession(id, { channelId, modelId }, { touchUpdatedAt: false }),
      (id, channelId, modelId) => localCore.ask("agent:update-session-model", id, channelId, modelId),
    ),
    confirmDone: either(
      // What is archived stays there.
      (id) => sessions.updateSession(id, { completedButUnconfirmed: false }, { inPassing: true }),
      (id) => localCore.ask("agent:confirm-working-done", id),
    ),
    deleteSession: either(sessions.deleteSession, (id) => localCore.ask("agent:delete-session", id)),
  };

  // Finding a run by its trigger, running unattended and stopping go straight to the own runs.
  // Only the remaining ones take the Core into account.
  const sharedRuns: SharedRuns = {
    findRunByTrigger: runs.findRunByTrigger,
    runUnattended: runs.runUnattended,
    stop: runs.stop,
    isRunning: either(runs.isRunning, localCore.isRunning),
    follow: both(runs.follow, localCore.follow),
    ownerOf: either(runs.ownerOf, (id: string) => ownerOn(localCore, id)),
    // There are three outcomes. A Core's turn that is ending is waited for, one that goes on gets
    // the message in its queue, and with no owner there the own runs deliver it as the person's.
    async deliver(message, { interrupt, signal }) {
      // Asked anew each time, since both the side that has the data and the owner can change
      // during a wait.
      const ownerThere = () => (hasData() ? ownerOn(localCore, message.sessionId) : undefined);
      // One wait may not be enough: when the first owner has let go, the next may be ending too.
      // An owner that only waits for background work is not stopping, so the loop leaves it and
      // the message is queued.
      for (let owner = ownerThere(); owner?.isStopping; owner = ownerThere()) await owner.released;
      // An abort does not cut the wait short, but it is noticed here, before either side has been
      // given the message.
      signal.throwIfAborted();
      if (ownerThere()) await localCore.ask("agent:queue-message", { ...message, interrupt });
      else await runs.deliver({ ...message, initiator: "user" }, { interrupt, signal });
    },
  };

  // Sending is handed on as it is, while the other actions are chosen by side. The Core's pending
  // requests pass through requestsIn, so callers get the same form from both.
  const sharedPerson: SharedPerson = {
    send: person.send,
    join: either(person.join, (request) => localCore.ask("agent:queue-message", request)),
    stop: either(person.stop, localCore.stop),
    pendingRequests: either(person.pendingRequests, async () =>
      requestsIn(await localCore.ask("agent:get-pending-requests")),
    ),
    answer: either(person.answer, (answer) => answerOn(localCore, answer)),
    setPermissionMode: either(person.setPermissionMode, (id, mode) =>
      localCore.ask("agent:update-session-permission-mode", id, mode),
    ),
    setEffort: either(person.setEffort, (id, level) => localCore.ask("agent:update-session-agent-effort", id, level)),
  };

  // The listener is registered with both sides at once, not with the one that has the data now.
  // For the Core's turns the session is looked up in the own store by its id.
  function accompany(listener: TurnListener): void {
    runs.addCompanion(listener);
    goAlong(localCore.follow, listener, ({ id }) => sessions.getSession(id));
  }

  return {
    accompany,
    sessions: sharedSessions,
    runs: sharedRuns,
    person: sharedPerson,
    approvals: {
      follow: both(approvals.follow, followApprovals(localCore.follow)),
    } satisfies Pick<Approvals, "follow">,
    chat: {
      followReplies: both(chat.followReplies, localCore.followReplies),
    } satisfies Pick<Chat, "followReplies">,
    goals: {
      proposals: either(goals.proposals, () => localCore.ask("agent:goal-proposals")),
      answerProposal: either(goals.answerProposal, async (id: string, isAccepted: boolean) => {
        // The list is read first, so that an id which is not among the open proposals yields false
        // and nothing is sent. For a listed one the result is true once the Core has answered,
        // whatever that answer holds.
        if (!(await localCore.ask("agent:goal-proposals")).some((proposal) => proposal.id === id)) return false;
        await localCore.ask("agent:goal-proposal-respond", id, isAccepted);
        return true;
      }),
    } satisfies SharedGoals,
  };
}
