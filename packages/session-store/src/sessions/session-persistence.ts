/**
 * Stores the messages of running turns in the background: a turn never waits for the disk. What the disk refuses is
 * kept and tried again until it is stored, or until the program ends.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { errorCode } from "../files";
import { createKeyedQueue } from "../work";
import type { MessageStore } from "./message-store";

export interface SessionPersistence {
  enqueue(sessionId: string, messages: readonly SDKMessage[]): PersistenceReceipt;
  /** True when all that was accepted until now is stored before the time is over. */
  flush(timeoutMs: number): Promise<boolean>;
  /** Accepts nothing more, and gives up what the disk still refuses. */
  close(): Promise<void>;
}

export type PersistenceReceipt =
  /** The watermark grows with every batch. */
  | { accepted: true; watermark: number; completion: Promise<PersistenceOutcome> }
  | { accepted: false; reason: string; error?: string };

export type PersistenceOutcome = { status: "saved" } | { status: "failed"; error: string };

export interface SessionPersistenceOptions {
  messages: Pick<MessageStore, "append" | "flush">;
  /** "failed" is followed by "saved" when the disk takes the messages after all. */
  onStatus?(sessionId: string, status: "pending" | "saved" | "failed", message?: string): void;
}

const FIRST_RETRY_MS = 500;
const LONGEST_RETRY_MS = 30_000;

export function createSessionPersistence({ messages, onStatus }: SessionPersistenceOptions): SessionPersistence {
  const queue = createKeyedQueue();
  const completions = new Map<Promise<PersistenceOutcome>, string>();
  let watermark = 0;
  let isClosed = false;
  let retryNow = new AbortController();

  async function store(sessionId: string, batch: readonly SDKMessage[]): Promise<PersistenceOutcome> {
    for (let delay = FIRST_RETRY_MS; ; delay = Math.min(2 * delay, LONGEST_RETRY_MS)) {
      try {
        messages.append(sessionId, batch);
        break;
      } catch (error) {
        const isRefusedByDisk = errorCode(error) !== undefined;
        if (!isRefusedByDisk || isClosed) return failure(sessionId, error);
        failure(sessionId, error);
        await pause(delay, undefined, { signal: retryNow.signal, ref: false }).catch(() => {});
      }
    }
    return messages.flush(sessionId).then(
      () => ({ status: "saved" }),
      (error: unknown) => failure(sessionId, error),
    );
  }

  function failure(sessionId: string, reason: unknown): PersistenceOutcome {
    const error = reason instanceof Error ? reason.message : String(reason);
    onStatus?.(sessionId, "failed", error);
    return { status: "failed", error };
  }

  function hurry(): void {
    retryNow.abort();
    retryNow = new AbortController();
  }

  const isWaiting = (sessionId: string) => [...completions.values()].includes(sessionId);

  return {
    enqueue(sessionId, batch) {
      if (isClosed) return { accepted: false, reason: "closed" };
      if (!isWaiting(sessionId)) onStatus?.(sessionId, "pending");
      const completion = queue.run(sessionId, () => store(sessionId, batch));
      completions.set(completion, sessionId);
      void completion.then(({ status }) => {
        completions.delete(completion);
        if (status === "saved" && !isWaiting(sessionId)) onStatus?.(sessionId, "saved");
      });
      return { accepted: true, watermark: ++watermark, completion };
    },

    async flush(timeoutMs) {
      hurry();
      const stored = Promise.all(completions.keys()).then((all) => all.every(({ status }) => status === "saved"));
      const timer = new AbortController();
      const isOver = pause(timeoutMs, false, { signal: timer.signal }).catch(() => false);
      return Promise.race([stored, isOver]).finally(() => timer.abort());
    },

    async close() {
      isClosed = true;
      hurry();
      await Promise.all(completions.keys());
    },
  };
}
