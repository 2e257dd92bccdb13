/**
 * What this desktop asks of a Core when no window asks: for chats of messengers, for phones, and for other programs. It is
 * the one that has this desktop's data, or another machine's whose work a chat shows. Sessions have the names of pages.
 */
import { setTimeout as wait } from "node:timers/promises";
import { createWorkTime } from "@riziro/agent-core/run-limits";
import { isRecord } from "@riziro/shared";
import { BINDS_TO_READING, type CoreEvent } from "@riziro/shared/core";
import {
  messageCatalog,
  type AgentSendRequest,
  type AgentStreamPayload,
  type AnswerOf,
  type ArgumentsOf,
} from "@riziro/shared/messages";
import type { PushName, RunCompletion, ServedName } from "@riziro/shared/messages";
import type { Chat } from "../../../models/chat";
import type { Asker, PersonActions, RunRequest, TaskContext } from "../../../agents/runs";
import { askCore } from "../ask-core";
import { withOwnNames } from "../names";
import type { CoreTargets } from "../selection";
import { isAboutCompaction, turnRequest } from "../wire/turn-request";
import { followApprovals } from "./work-on-core";

type ReplyFollower = Parameters<Chat["followReplies"]>[0];
type RunListener = (sessionId: string, payload: AgentStreamPayload) => void;

export interface AskedCore {
  /** As a page would ask it. */
  ask<Name extends ServedName>(name: Name, ...args: ArgumentsOf<Name>): Promise<AnswerOf<Name>>;
  /** What the person has written in a window, which may have closed since. */
  sendForPerson(request: AgentSendRequest): Promise<void>;
  /** Hears all that its runs tell. */
  follow(listener: RunListener): () => void;
  /** Hears of the replies that it writes in chats. */
  followReplies(listener: ReplyFollower): () => void;
  isRunning(sessionId: string): boolean;
  stop: PersonActions["stop"];
  /** Of a turn that has answered or is stopped: it waits for work in the background, or is about to let go of its session. */
  restOf(sessionId: string): "waiting" | "stopping" | undefined;
  untilIdle(sessionId: string): Promise<void>;
  /** The session's agent has asked something. */
  waitsForPerson(sessionId: string): boolean;
  /** Resolves when the turn has ended, with what it has left running. */
  runTurn(request: RunRequest, context: TaskContext, asker: Asker): Promise<void>;
}

interface AskedCorePorts {
  /** In which it is selected. */
  targets: CoreTargets;
  isRunning(sessionId: string, runId?: string): boolean;
  /** The next turn of the session is one of this desktop's own. */
  askedHere(sessionId: string, ask: () => Promise<void>): Promise<void>;
}

/** For who does not say how long they wait. */
const LONGEST_TURN_MS = 3_600_000;
const LOOK_MS = 60_000;
/** A turn has ended on its Core, and that is about to be told. */
const NEWS_BEHIND_MS = 2000;
const NO_END = "未收到 Core 终态，不能确认 IM 消息结果";

export function createAskedCore({ targets, isRunning, askedHere }: AskedCorePorts) {
  const listeners = new Set<RunListener>();
  const readers = new Set<ReplyFollower>();
  /** Turns that the Core has not begun yet, as far as this desktop knows. */
  const unknown = new Set<() => void>();
  const joining =
    <Listener>(all: Set<Listener>) =>
    (listener: Listener) => {
      all.add(listener);
      return () => void all.delete(listener);
    };
  const follow = joining(listeners);
  const tell: RunListener = (...told) => listeners.forEach((listener) => listener(...told));
  /** By session, what its turn has answered. */
  const answers = new Map<string, RunCompletion>();
  /** By the id of what an agent has asked, and nobody has answered yet: its session. */
  const questions = new Map<string, string>();
  followApprovals(follow)((sessionId, event) => {
    if (event.type === "asked") questions.set(event.request.requestId, sessionId);
    else if (event.type === "settled") questions.delete(event.requestId);
  });
  /** Sessions whose turn somebody here has stopped. */
  const stopping = new Set<string>();
  const onRunEvent: RunListener = (sessionId, payload) => {
    const answer = answers.get(sessionId);
    const type = payload.kind === "riziro_event" ? payload.event.type : undefined;
    const isFree = type === "run_idle" || type === "external_run_started";
    if (payload.kind === "run_complete") answers.set(sessionId, payload.completion);
    else if (isFree || type === "run_resumed") answers.delete(sessionId);
    if (isFree) {
      stopping.delete(sessionId);
      for (const [id, askedIn] of questions) if (askedIn === sessionId) questions.delete(id);
    }
    // The turn has made way for another one while it waited, and the Core says no more of it.
    if (isFree && answer?.backgroundTasksPending) {
      tell(sessionId, { kind: "run_complete", completion: { ...answer, backgroundTasksPending: false } });
    }
    tell(sessionId, payload);
  };

  async function send({ sessionId, ...message }: AgentSendRequest, context: TaskContext, needs?: string) {
    const selection = targets.selection();
    if (selection.owner === "desktop" || !selection.client) throw new Error("内核没有连接，请稍后再试");
    const { client } = selection;
    if (needs && !client.capabilities.includes(needs)) throw new Error("当前 Core 不支持只读任务，请先升级 Core");
    const isCompaction = isAboutCompaction(message.userMessage);
    const agentRuntime = isCompaction ? (await core.ask("agent:get-session-meta", sessionId))?.agentRuntime : undefined;
    const [id, request, why] = withOwnNames([{ sessionId }, message, context], selection) as [
      { sessionId: string },
      typeof message,
      TaskContext,
    ];
    const turn = turnRequest(id.sessionId, { ...request, ...(agentRuntime && { agentRuntime }) }, why);
    const answer = await client.ask(turn);
    const { accepted = true, sessionId: takenFor = id.sessionId } = isRecord(answer) ? answer : {};
    if (accepted !== true || takenFor !== id.sessionId) throw new Error("Core 未受理此 IM 消息");
  }

  const core: AskedCore = {
    follow,
    followReplies: joining(readers),
    isRunning,
    async stop(id, runId) {
      const idle = core.untilIdle(id);
      if (isRunning(id, runId)) stopping.add(id);
      const outcome = await core.ask("agent:stop", id, runId).catch((error: unknown) => {
        stopping.delete(id);
        throw error;
      });
      await Promise.race([idle, wait(NEWS_BEHIND_MS, undefined, { ref: false })]);
      return outcome === "stopped" ? "stopped" : "already_finished";
    },
    restOf(sessionId) {
      const answer = answers.get(sessionId);
      if (stopping.has(sessionId)) return "stopping";
      return answer && (answer.backgroundTasksPending ? "waiting" : "stopping");
    },
    untilIdle: (id) =>
      new Promise((resolve) => {
        if (!isRunning(id)) return resolve();
        const release = follow((sessionId, payload) => {
          if (sessionId !== id || payload.kind !== "riziro_event" || payload.event.type !== "run_idle") return;
          release();
          resolve();
        });
      }),
    waitsForPerson: (id) => [...questions.values()].includes(id),
    ask: (name, ...args) =>
      askCore(targets, { name, service: messageCatalog[name].core, args }) as Promise<AnswerOf<typeof name>>,
    sendForPerson: (request) => askedHere(request.sessionId, () => core.ask("agent:send-message", request)),

    async runTurn(request, context, { limitMs = LONGEST_TURN_MS, onAccepted, onComplete }) {
      const { sessionId: id, userMessage, internalPrompt, rawUserMessage = userMessage } = request;
      const ended = Promise.withResolvers<void>();
      let runId: string | undefined;
      function stopWaiting(): void {
        clearInterval(looks);
        unknown.delete(giveUp);
      }
      function end(completion: RunCompletion): void {
        stopWaiting();
        onComplete?.(completion);
        // The turn's work in the background ends with another word.
        if (completion.backgroundTasksPending) return;
        release();
        ended.resolve();
      }
      const giveUp = () =>
        end({
          sessionId: id,
          messages: [],
          stoppedByUser: false,
          outcomeStatus: "failed",
          resultErrors: [NO_END],
        });
      // The person may take the whole night to answer.
      const time = createWorkTime(limitMs, () => true);
      const looks = setInterval(() => time.whyOver(core.waitsForPerson(id)) && giveUp(), LOOK_MS).unref();
      unknown.add(giveUp);
      const release = follow((sessionId, payload) => {
        if (sessionId !== id) return;
        const event = payload.kind === "riziro_event" ? payload.event : undefined;
        if (event?.type === "external_run_started" && event.triggerId === context.trigger.id) {
          runId ??= event.runId;
          unknown.delete(giveUp);
        }
        if (payload.kind === "run_complete" && runId && payload.completion.runId === runId) end(payload.completion);
      });
      try {
        const message = { ...request, userMessage: internalPrompt ?? userMessage, rawUserMessage };
        await send(message, context, request.readsOnly ? BINDS_TO_READING : undefined);
      } catch (error) {
        stopWaiting();
        release();
        throw error;
      }
      onAccepted?.();
      await ended.promise;
    },
  };
  return {
    core,
    onRunEvent,
    /** What the Core has told meanwhile is lost, and with it which run was whose. */
    giveUpUnknown: () => [...unknown].forEach((giveUp) => giveUp()),
    /** What is no run's word. */
    onOtherEvent(event: CoreEvent): void {
      if (event.kind === "chat_event") {
        readers.forEach((reader) => reader(event.conversationId, event.channel as PushName, event.payload));
      } else if (event.kind === "agent_event" && event.payload.kind.startsWith("session_")) {
        onRunEvent(event.sessionId, event.payload as AgentStreamPayload);
      }
    },
  };
}
