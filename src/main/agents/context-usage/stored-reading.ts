/** The reading of a session that does not run: from the end of its log, and remembered in a small file beside that. */
import { statSync } from "node:fs";
import { rm } from "node:fs/promises";
import { atomicWriteFileSync, readPlainFile } from "@riziro/storage/files";
import { contextUsagePathOf } from "@riziro/storage/sessions";
import { createKeyedQueue } from "@riziro/storage/work";
import type { EveryField } from "@riziro/shared";
import type { SDKMessage, SDKResultMessage } from "@riziro/shared/agent-messages";
import type { ContextUsageReading as Reading } from "@riziro/shared/messages";
import * as z from "zod";
import type { Sessions } from "../../workplace/sessions";
import { contextUsageFromMessage, isCompactBoundary, isCount, isOfMainAgent, windowOfResult } from "./reading";

export type SessionLogs = Pick<Sessions, "logPathOf" | "readPage">;

const LINES_AT_A_TIME = 16;

const count = z.int().nonnegative();
const snapshotFile = z.object({
  version: z.literal(1),
  rev: z.string(),
  snapshot: z.object({
    inputTokens: count.positive(),
    outputTokens: count.optional(),
    cacheReadTokens: count.optional(),
    cacheCreationTokens: count.optional(),
    model: z.string().optional(),
    contextWindow: count.positive().optional(),
    usageUpdatedAt: count.optional(),
  } satisfies EveryField<Reading>),
});

/** In a project it lies among what a clone brings. */
const readSnapshot = async (path: string) =>
  snapshotFile.parse(JSON.parse((await readPlainFile(path, 2 ** 20)).toString()));

export function createStoredReadings(logs: SessionLogs) {
  const queue = createKeyedQueue();

  async function read(sessionId: string): Promise<Reading | undefined> {
    const log = logs.logPathOf(sessionId);
    const rev = revisionOf(log);
    if (!rev) return undefined;
    const kept = await readSnapshot(contextUsagePathOf(log)).catch(() => undefined);
    if (kept?.rev === rev) return kept.snapshot;
    const reading = await scan(sessionId, kept && hasGrown(kept.rev, rev) ? kept.snapshot : undefined);
    if (revisionOf(log) !== rev) return undefined;
    try {
      if (reading) write(log, rev, reading);
    } catch {
      // The reading will be found in the log again.
    }
    return reading;
  }

  /** `baseline` knows the window that the runtime named, which the log holds only where a turn came to its end. */
  async function scan(sessionId: string, baseline: Reading | undefined): Promise<Reading | undefined> {
    let laterResult: SDKResultMessage | undefined;
    let ofResult: Reading | undefined;
    for await (const message of newestFirst(sessionId)) {
      if (!isOfMainAgent(message)) continue;
      if (message.type === "result") {
        if (ofResult) break;
        laterResult = message;
      }
      const model = message._channelModelId ?? baseline?.model;
      const knownWindow = model === baseline?.model ? baseline?.contextWindow : undefined;
      const window = (laterResult && windowOfResult(laterResult)) ?? knownWindow;
      const time = isCount(message._createdAt) ? message._createdAt : undefined;
      const reading = contextUsageFromMessage(undefined, message, window, time);
      if (message.type === "result" && !message._lateUsage) ofResult = reading;
      else if (reading || isCompactBoundary(message)) return reading;
    }
    return ofResult;
  }

  /** Ends at a line that cannot be read: that may have been a compaction. */
  async function* newestFirst(sessionId: string): AsyncGenerator<SDKMessage> {
    for (let before: number | undefined; before !== 0;) {
      const { messages, startIndex, endIndex, issues } = await logs.readPage(sessionId, {
        tail: LINES_AT_A_TIME,
        before,
      });
      const isWhole = messages.length === endIndex - startIndex + 1;
      yield* messages.toReversed().slice(0, isWhole ? undefined : endIndex - (issues?.at(-1)?.index ?? endIndex));
      before = isWhole ? startIndex : 0;
    }
  }

  /** At once: a quit that comes between would leave half a file. It can be made again, so the disk may take its time. */
  function write(log: string, rev: string, snapshot: Reading): void {
    // A session that has gone meanwhile gets no folder anew.
    if (!revisionOf(log)) return;
    const text = JSON.stringify({ version: 1, rev, snapshot });
    atomicWriteFileSync(contextUsagePathOf(log), text, undefined, { isFlushed: false });
  }

  return {
    read: (sessionId: string) => queue.run(sessionId, () => read(sessionId)).catch(() => undefined),
    /** The reading belongs to the log as it is at this moment. Never rejects. */
    async keep(sessionId: string, reading: Reading | undefined): Promise<void> {
      try {
        const log = logs.logPathOf(sessionId);
        const rev = revisionOf(log);
        await queue.run(sessionId, () =>
          reading && rev ? write(log, rev, reading) : rm(contextUsagePathOf(log), { force: true }),
        );
      } catch (error) {
        console.warn(`[Agent 会话] 上下文用量保存失败: sessionId=${sessionId}`, error);
      }
    },
  };
}

/** Which file it is, and then its length. */
function revisionOf(log: string): string | undefined {
  const file = statSync(log, { bigint: true, throwIfNoEntry: false });
  return file && `${file.ino}:${file.birthtimeNs}:${file.size}`;
}

function hasGrown(before: string, now: string): boolean {
  const [was, is] = [before.split(":"), now.split(":")];
  return was[0] === is[0] && was[1] === is[1] && Number(was[2]) < Number(is[2]);
}
