/**
 * Stores the messages of running turns in the background: a turn never waits for the disk. What the disk refuses is
 * kept and tried again until it is stored, or until the program ends.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { diskReason, errorCode } from "../files";
import { createKeyedQueue, whenCalm } from "../work";
import type { MessageStore } from "./message-store";

export interface SessionPersistence {
  enqueue(sessionId: string, messages: readonly SDKMessage[]): PersistenceReceipt;
  /** What the disk still refuses, oldest first. */
  unsaved(sessionId: string): SDKMessage[];
  /** Of which sessions it still refuses messages, and why. */
  refusals(): ReadonlyMap<string, string>;
  /** True when all that was accepted until now is stored before the time is over. */
  flush(timeoutMs: number): Promise<boolean>;
  /** Accepts nothing more, and gives up what the disk still refuses. */
  close(): Promise<void>;
}

export type PersistenceReceipt =
  /** The watermark grows with every batch. With a `hindrance` it is held in memory, and not in the log yet. */
  | { accepted: true; watermark: number; completion: Promise<PersistenceOutcome>; hindrance?: string | undefined }
  | { accepted: false; reason: string; error?: string };

type PersistenceOutcome = { status: "saved" } | { status: "failed"; error: string };

interface SessionPersistenceOptions {
  messages: Pick<MessageStore, "append" | "flush">;
  /** "failed" is followed by "saved" when the disk takes the messages after all. */
  onStatus?(sessionId: string, status: "pending" | "saved" | "failed", message?: string): void;
}

const FIRST_RETRY_MS = 500;
const LONGEST_RETRY_MS = 30_000;

export function createSessionPersistence({ messages, onStatus }: SessionPersistenceOptions): SessionPersistence {
  const appends = createKeyedQueue();
  const heldBatches = new Map<string, (readonly SDKMessage[])[]>();
  /** Why the disk refused last, while batches are held. */
  const hindrances = new Map<string, string>();
  const flushes = createKeyedQueue();
  const nextFlushes = new Map<string, Promise<void>>();
  const completions = new Map<Promise<PersistenceOutcome>, string>();
  let watermark = 0;
  let isClosed = false;
  let retryNow = new AbortController();
  /** Writes that wait until the program has caught up with its work. */
  const patient = new Set<() => void>();

  /** Written at once unless older ones wait, so that whoever reads the log next finds them. */
  async function store(sessionId: string, batch: readonly SDKMessage[]): Promise<PersistenceOutcome> {
    try {
      const isHeld = heldBatches.has(sessionId);
      if (isHeld || !tryAppend(sessionId, batch)) await appendLater(sessionId, batch, isHeld ? 0 : FIRST_RETRY_MS);
      await flushSoon(sessionId);
      return { status: "saved" };
    } catch (error) {
      return failure(sessionId, error);
    }
  }

  /** False when the disk refuses for now. Throws when trying again makes no sense. */
  function tryAppend(sessionId: string, batch: readonly SDKMessage[]): boolean {
    try {
      messages.append(sessionId, batch);
      return true;
    } catch (error) {
      if (errorCode(error) === undefined || isClosed) throw error;
      hindrances.set(sessionId, diskReason(error));
      failure(sessionId, error);
      return false;
    }
  }

  function appendLater(sessionId: string, batch: readonly SDKMessage[], firstDelay: number): Promise<void> {
    heldBatches.set(sessionId, [...(heldBatches.get(sessionId) ?? []), batch]);
    let { signal } = retryNow;
    return appends.run(sessionId, async () => {
      try {
        for (let delay = firstDelay; ; delay = Math.min(2 * delay || FIRST_RETRY_MS, LONGEST_RETRY_MS)) {
          if (delay > 0) await pause(delay, undefined, { signal, ref: false }).catch(() => {});
          if (tryAppend(sessionId, batch)) return;
          signal = retryNow.signal;
        }
      } finally {
        const left = heldBatches.get(sessionId)!.slice(1);
        if (left.length > 0) heldBatches.set(sessionId, left);
        else for (const kept of [heldBatches, hindrances]) kept.delete(sessionId);
      }
    });
  }

  /** No race with a promise that lasts: each one would stay in memory with it. */
  function calmOrHurried(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    patient.add(resolve);
    void whenCalm().then(resolve);
    return promise.finally(() => patient.delete(resolve));
  }

  /** One flush serves all that was appended before it began. */
  function flushSoon(sessionId: string): Promise<void> {
    const next =
      nextFlushes.get(sessionId) ??
      flushes.run(sessionId, async () => {
        await calmOrHurried();
        nextFlushes.delete(sessionId);
        return messages.flush(sessionId);
      });
    nextFlushes.set(sessionId, next);
    return next;
  }

  function failure(sessionId: string, reason: unknown): PersistenceOutcome {
    const error = diskReason(reason);
    onStatus?.(sessionId, "failed", error);
    return { status: "failed", error };
  }

  function hurry(): void {
    retryNow.abort();
    retryNow = new AbortController();
    for (const goOn of patient) goOn();
  }

  const isWaiting = (sessionId: string) => [...completions.values()].includes(sessionId);

  return {
    unsaved: (sessionId) => heldBatches.get(sessionId)?.flat() ?? [],

    refusals: () => hindrances,

    enqueue(sessionId, batch) {
      if (isClosed) return { accepted: false, reason: "closed" };
      if (!isWaiting(sessionId)) onStatus?.(sessionId, "pending");
      const completion = store(sessionId, batch);
      completions.set(completion, sessionId);
      void completion.then(({ status }) => {
        completions.delete(completion);
        if (status === "saved" && !isWaiting(sessionId)) onStatus?.(sessionId, "saved");
      });
      return { accepted: true, watermark: ++watermark, completion, hindrance: hindrances.get(sessionId) };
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
