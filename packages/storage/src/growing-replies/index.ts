/**
 * A reply that is still being written lies on the disk, too, as it was a few seconds ago: every word of it was paid for, and
 * people have read them. Whoever stores what has come of it drops it here.
 */
import { readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { diskReason, parseJson } from "@riziro/shared";
import { atomicWriteFileSync, isAway } from "../files";

const EACH_MS = 3_000;
const ENDING = ".json";

export interface GrowingReplies<Reply> {
  /** `written` gives it as it is when its time to be written has come; nothing when there is no word of it yet. */
  grows(id: string, written: () => Reply | undefined): void;
  drop(id: string): void;
  /** Hands on what a sudden end has left, once. */
  recover(take: (id: string, reply: Reply) => void): void;
}

export function createGrowingReplies<Reply>(folder: string): GrowingReplies<Reply> {
  /** By reply that has grown since it was written last, the timer. */
  const waiting = new Map<string, NodeJS.Timeout>();
  const onDisk = new Set<string>();
  const pathOf = (id: string) => join(folder, encodeURIComponent(id) + ENDING);

  function write(id: string, reply: Reply | undefined): void {
    waiting.delete(id);
    if (reply === undefined) return;
    try {
      // The system writes it out in its own time.
      atomicWriteFileSync(pathOf(id), JSON.stringify(reply), 0o600, { isFlushed: false });
      onDisk.add(id);
    } catch (error) {
      console.warn("[回复] 暂时无法记下正在写的回复:", diskReason(error));
    }
  }

  return {
    grows(id, written) {
      if (waiting.has(id)) return;
      waiting.set(id, setTimeout(() => write(id, written()), EACH_MS).unref());
    },
    drop(id) {
      clearTimeout(waiting.get(id));
      waiting.delete(id);
      if (onDisk.delete(id)) rmSync(pathOf(id), { force: true });
    },
    recover(take) {
      if (isAway(folder)) return;
      for (const name of namesIn(folder)) {
        const path = join(folder, name);
        const id = decodeURIComponent(name.slice(0, -ENDING.length));
        // One that grows now is no earlier start's.
        if (onDisk.has(id)) continue;
        try {
          const reply = name.endsWith(ENDING) ? parseJson(readFileSync(path, "utf8")) : undefined;
          if (reply !== undefined) take(id, reply as Reply);
          rmSync(path);
        } catch (error) {
          console.warn("[回复] 没有写完的一段回复无法恢复:", diskReason(error));
        }
      }
    },
  };
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
