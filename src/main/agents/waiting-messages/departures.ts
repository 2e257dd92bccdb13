import { setTimeout as wait } from "node:timers/promises";
import { diskReason, messageOf } from "@riziro/shared";
import type { AgentJoinRequest, AgentSendRequest, AgentSessionRecord } from "@riziro/shared/messages";
import {
  heldFileAt,
  isBusyRefusal,
  isCompaction,
  isHeld,
  mentionsOf,
  reasonOf,
  textWithFiles,
  type AgentMessage,
} from "@riziro/shared/waiting-messages";
import type { SessionOwner } from "../runs";
import type { WaitingLists } from "./lists";
import { placeFiles, type HeldFiles, type SessionFiles } from "./place-files";
import type { Progress } from "./progress";

/** Whoever runs a session: this desktop, or a Core. */
export interface SessionHost extends SessionFiles {
  getSession(id: string): AgentSessionRecord | undefined | Promise<AgentSessionRecord | null | undefined>;
  /** Begins a turn, and resolves when it has the message. */
  send(request: AgentSendRequest): Promise<void>;
  /** Gives the message to the turn that is running. */
  join(request: AgentJoinRequest): Promise<unknown>;
}

export interface DeparturePorts {
  heldFiles: HeldFiles;
  hostOf(sessionId: string): SessionHost;
  ownerOf(sessionId: string): Pick<SessionOwner, "isWaiting"> | undefined;
  tellPerson(sessionId: string, reason: string): void;
}

const STOPPED = new Error("已停止");

/** A message on its way to the agent. The signal tells that the person has stopped the session since. */
interface Departure {
  startedAt: number;
  signal: AbortSignal;
}

/** A session can be refused for a moment without a turn that runs there, such as during a rewind. */
const [BUSY_WAIT_MS, MOST_TRIES] = [250, 40];

/** Sends what waits: the next message where a session is free for it, and any at once where the person wants that. */
export function createDepartures(
  { heldFiles, hostOf, ownerOf, tellPerson }: DeparturePorts,
  { lists, progress }: { lists: WaitingLists; progress: Progress },
) {
  /** By id, what is on its way, and since when. */
  const leaving = new Map<string, { sessionId: string; startedAt: number; stop: AbortController }>();
  /** Sessions that could have taken another message while one was on its way. */
  const missed = new Set<string>();
  /** By session, the run whose end its last message has waited for. */
  const predecessors = new Map<string, string | undefined>();
  const isBusy = (sessionId: string) => ownerOf(sessionId)?.isWaiting === false;

  async function requestFor(sessionId: string, message: AgentMessage) {
    const files = await placeFiles(sessionId, message.attachments, { heldFiles, at: hostOf(sessionId) });
    return {
      sessionId,
      userMessage: textWithFiles(message.text, files),
      rawUserMessage: message.shownText,
      uuid: message.id,
      ...mentionsOf(message),
    };
  }

  async function beginTurn(sessionId: string, message: AgentMessage, { startedAt, signal }: Departure): Promise<void> {
    const host = hostOf(sessionId);
    const request = await unlessStopped(signal, requestFor(sessionId, message));
    const session = await unlessStopped(signal, host.getSession(sessionId));
    await host.send({
      ...request,
      startedAt,
      channelId: session?.channelId ?? undefined,
      modelId: session?.modelId ?? undefined,
      workspaceId: session?.workspaceId ?? undefined,
      agentRuntime: session?.agentRuntime,
      additionalDirectories: message.additionalDirectories,
    });
  }

  /** Takes it off the list when the agent has it. Otherwise it stays in its place. */
  async function leave(
    sessionId: string,
    message: AgentMessage,
    send: (departure: Departure) => Promise<void>,
  ): Promise<void> {
    const startedAt = Date.now();
    const stop = new AbortController();
    leaving.set(message.id, { sessionId, startedAt, stop });
    lists.showAnew(sessionId);
    try {
      await send({ startedAt, signal: stop.signal });
      await lists
        .change(sessionId, (messages) => messages.filter(({ id }) => id !== message.id))
        .catch((error: unknown) => {
          // The disk refuses it, and it would come again and again.
          progress.rest(sessionId);
          throw error;
        });
    } finally {
      leaving.delete(message.id);
      lists.showAnew(sessionId);
      if (missed.delete(sessionId)) goOn(sessionId);
    }
    for (const { localPath } of message.attachments) {
      if (!isHeld(localPath)) continue;
      const held = heldFileAt(localPath);
      heldFiles.forget(held.sessionId, held.id).catch((error: unknown) => console.warn("[附件] 删除失败:", error));
    }
  }

  /** Sends the next message where the session is free for it. */
  async function advance(sessionId: string, tries = 0): Promise<void> {
    const [next] = await lists.read(sessionId);
    if (!next || !progress.goesOn(sessionId) || isBusy(sessionId)) return;
    if (leaving.has(next.id)) return void missed.add(sessionId);
    const predecessor = progress.lastRunOf(sessionId);
    try {
      await leave(sessionId, next, async (departure) => {
        predecessors.set(sessionId, predecessor);
        await beginTurn(sessionId, next, departure);
      });
    } catch (error) {
      // What has been written since the stop goes all the same.
      if (error === STOPPED) return goOn(sessionId);
      if (isBusyRefusal(error) && tries < MOST_TRIES) {
        // Somebody was quicker, such as a phone. The end of their turn lets it go.
        await wait(BUSY_WAIT_MS, undefined, { ref: false });
        return advance(sessionId, tries + 1);
      }
      progress.rest(sessionId);
      return tellPerson(sessionId, reasonOf(messageOf(error)));
    }
  }
  const goOn = (sessionId: string) => void advance(sessionId).catch(logFailure(sessionId));

  async function sendNow(sessionId: string, id: string): Promise<void> {
    const message = (await lists.read(sessionId)).find((each) => each.id === id);
    if (!message || leaving.has(id)) return;
    await leave(sessionId, message, async (departure) => {
      if (!isBusy(sessionId)) return beginTurn(sessionId, message, departure);
      if (isCompaction(message)) throw new Error("本轮结束后才能压缩上下文");
      const request = await unlessStopped(departure.signal, requestFor(sessionId, message));
      try {
        await hostOf(sessionId).join({ ...request, interrupt: true });
      } catch (error) {
        // The turn has ended meanwhile.
        if (isBusy(sessionId) || departure.signal.aborted) throw error;
        await beginTurn(sessionId, message, departure);
      }
    });
  }

  return {
    /** Since when it is on its way. */
    leavingSince: (id: string) => leaving.get(id)?.startedAt,
    goOn,
    async sendNow(sessionId: string, id: string): Promise<void> {
      try {
        await sendNow(sessionId, id);
      } catch (error) {
        // No end of a turn will come that lets it go.
        if (!isBusy(sessionId)) progress.rest(sessionId);
        throw new Error(reasonOf(messageOf(error)), { cause: error });
      }
    },
    /** Nothing that is not there yet arrives. Answers whether what runs there now has only waited for the end of this run. */
    callBack(sessionId: string, runId: string | undefined): boolean {
      for (const departure of leaving.values()) if (departure.sessionId === sessionId) departure.stop.abort();
      return runId !== undefined && predecessors.get(sessionId) === runId;
    },
  };
}

/** It can take minutes until a message's files are where the agent reads them. The next try finds them there. */
function unlessStopped<Work>(signal: AbortSignal, work: Work): Promise<Awaited<Work>> {
  const stopped = new Promise<never>((_, reject) => {
    if (signal.aborted) reject(STOPPED);
    signal.addEventListener("abort", () => reject(STOPPED));
  });
  return Promise.race([work, stopped]);
}

const logFailure = (sessionId: string) => (error: unknown) =>
  console.error(`[消息队列] 排队的消息没有发出: ${sessionId}`, diskReason(error));
