/** A session's messages, for phones: sent to it, called off again, and read one by one. */
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { TextMessage } from "../../core";
import type { PhonePorts } from "../ports";
import { createAnswersInWords } from "./answer-in-words";
import type { Once } from "./once";

const PAGE = 100;
/** How far back a message may lie that somebody still has on their phone. */
const MOST_PAGES = 50;

export function createMessages(ports: Pick<PhonePorts, "sessions" | "runs" | "person" | "goals">, once: Once) {
  const { sessions, runs, person } = ports;
  const answerInWords = createAnswersInWords(ports);
  /** By session, what was taken and has not reached the agent yet. */
  const underWay = new Map<string, Set<AbortController>>();

  async function find(sessionId: string, uuid: string, mostPages: number): Promise<SDKMessage | undefined> {
    let before: number | undefined;
    for (let pages = 0; pages < mostPages; pages++) {
      const page = await sessions.readPage(sessionId, { tail: PAGE, ...(before !== undefined && { before }) });
      const found = page.messages.findLast((message) => message.uuid === uuid);
      if (found || !page.hasMore) return found;
      before = page.startIndex;
    }
    return undefined;
  }

  return {
    async read(sessionId: string, uuid: string): Promise<SDKMessage> {
      const found = await find(sessionId, uuid, MOST_PAGES);
      if (!found) throw new Error("找不到这条消息");
      return sessions.withWholeTexts(found, sessionId);
    },
    /** However the session stands: a running agent reads it next, one that is ending is waited for. */
    send: (message: TextMessage, interrupt: boolean) =>
      once(`message ${message.sessionId} ${message.uuid}`, async () => {
        const { sessionId, uuid } = message;
        const callOff = new AbortController();
        const ofSession = underWay.get(sessionId) ?? new Set();
        underWay.set(sessionId, ofSession.add(callOff));
        try {
          // The message may have been sent to this desktop before its last restart.
          if (await find(sessionId, uuid, 1)) return;
          // Whoever interrupts the agent answers nothing.
          if (!interrupt && (await answerInWords(message))) return;
          await runs.deliver(message, { interrupt, signal: callOff.signal });
        } catch (error) {
          throw callOff.signal.aborted ? new Error("已停止，消息没有发送") : error;
        } finally {
          ofSession.delete(callOff);
          if (ofSession.size === 0) underWay.delete(sessionId);
        }
      }),
    /** What was sent right before goes too, also when both have waited for the line. */
    async stop(sessionId: string, runId?: string): Promise<"stopped" | "already_finished"> {
      const calledOff = runId ? [] : [...(underWay.get(sessionId) ?? [])];
      for (const message of calledOff) message.abort();
      const outcome = await person.stop(sessionId, runId);
      return calledOff.length > 0 ? "stopped" : outcome;
    },
  };
}
