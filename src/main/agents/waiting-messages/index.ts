/**
 * What the person writes to an agent that is at work waits here for the end of its turn, and is sent from here, one message with
 * each end, whatever windows are open. Pages show it and ask for changes.
 *
 * A message stays in the stored list until the agent has it. Its id becomes that in the session's log, so one that a sudden
 * end has left here is known when it comes again. `lists` keeps them, `progress` says in which sessions they follow by
 * themselves, `departures` sends them.
 */
import type { PageMessages } from "@riziro/desktop";
import { isRecord } from "@riziro/shared";
import type { AgentStreamPayload } from "@riziro/shared/messages";
import type { AgentMessage, WaitingMessages } from "@riziro/shared/waiting-messages";
import { createDepartures, type DeparturePorts } from "./departures";
import { createLists, moved, type StoredLists } from "./lists";
import { placeFiles } from "./place-files";
import { createProgress } from "./progress";

export type { SessionHost } from "./departures";

interface WaitingMessagesPorts extends DeparturePorts {
  drafts: StoredLists;
  windows: Pick<PageMessages, "sendToAll">;
  /** Hears of the session's turns, whatever windows work with, until the returned function is called. */
  stayConnected(sessionId: string): () => void;
}

export function createWaitingMessages(ports: WaitingMessagesPorts) {
  const { heldFiles, hostOf, ownerOf } = ports;
  const lists = createLists(ports.drafts, (sessionId, messages) => {
    awaitEnds(sessionId, messages.length > 0 && progress.goesOn(sessionId));
    ports.windows.sendToAll("waiting-messages:changed", sessionId, shown(sessionId, messages));
  });
  const progress = createProgress({ isRunning: (id) => ownerOf(id) !== undefined, changed: lists.showAnew });
  const departures = createDepartures(ports, { lists, progress });

  /** By session in which something is to follow, how its connection is let go. */
  const connected = new Map<string, () => void>();
  function awaitEnds(sessionId: string, isNeeded: boolean): void {
    if (isNeeded === connected.has(sessionId)) return;
    if (isNeeded) return void connected.set(sessionId, ports.stayConnected(sessionId));
    connected.get(sessionId)!();
    connected.delete(sessionId);
  }

  const shown = (sessionId: string, messages: readonly AgentMessage[]): WaitingMessages => ({
    messages,
    leaving: messages.flatMap(({ id }) => {
      const startedAt = departures.leavingSince(id);
      return startedAt === undefined ? [] : { id, startedAt };
    }),
    isResting: !progress.goesOn(sessionId),
  });

  function goOn(sessionId: string): void {
    progress.goOn(sessionId);
    departures.goOn(sessionId);
  }

  async function add(sessionId: string, message: AgentMessage): Promise<void> {
    if (!isMessage(message)) throw new Error("要发送的消息不完整，请重试");
    // What follows a stop was not meant by it.
    const isFirst = !progress.goesOn(sessionId);
    await lists.change(sessionId, (others) => (isFirst ? [message, ...others] : [...others, message]));
    goOn(sessionId);
  }

  async function take(sessionId: string, id: string): Promise<AgentMessage | null> {
    let taken: AgentMessage | undefined;
    await lists.change(sessionId, (messages) => {
      taken = messages.find((message) => message.id === id && departures.leavingSince(id) === undefined);
      return messages.filter((message) => message !== taken);
    });
    return taken ?? null;
  }

  return {
    hear(sessionId: string, payload: AgentStreamPayload): void {
      if (progress.hear(sessionId, payload)) departures.goOn(sessionId);
    },
    has: async (sessionId: string, id: string) => (await lists.read(sessionId)).some((message) => message.id === id),
    /** Something of the person's is about to be sent there. */
    comesFirst: (sessionId: string) => lists.isFilled(sessionId) && progress.goesOn(sessionId),
    /**
     * The person stops what they see running. What waits rests, and so does what has begun in this very moment, since it has
     * only followed.
     */
    stop(sessionId: string, runId: string | undefined, stop: (runId?: string) => Promise<string>): Promise<string> {
      progress.stop(sessionId);
      const hasFollowed = departures.callBack(sessionId, runId);
      return stop(hasFollowed ? undefined : runId);
    },
    registerHandlers(messages: PageMessages): void {
      messages.handle("waiting-messages:read", async (_, id) => shown(id, await lists.read(named(id))));
      messages.handle("waiting-messages:add", (_, id, message) => add(named(id), message));
      messages.handle("waiting-messages:take", (_, id, messageId) => take(named(id), messageId));
      messages.handle("waiting-messages:move", (_, id, ...move) =>
        lists.change(named(id), (all) => moved(all, ...move)),
      );
      messages.handle("waiting-messages:send-now", (_, id, messageId) => departures.sendNow(named(id), messageId));
      messages.handle("waiting-messages:go-on", (_, id) => goOn(named(id)));
      messages.handle("waiting-messages:place-files", (_, id, files) => {
        const areFiles = Array.isArray(files) && files.every((file) => typeof file?.localPath === "string");
        if (!areFiles) throw new Error("附件信息不完整，请重新添加");
        return placeFiles(named(id), files, { heldFiles, at: hostOf(id) });
      });
    },
  };
}

function named(sessionId: unknown): string {
  if (typeof sessionId !== "string" || !sessionId) throw new Error("没有指明会话");
  return sessionId;
}

const isMessage = (given: unknown): given is AgentMessage =>
  isRecord(given) && typeof given.id === "string" && typeof given.text === "string" && Array.isArray(given.attachments);
