import { setImmediate as nextTurn } from "node:timers/promises";
import { readLineBatches, type FileLine } from "./line-batches";

/** After so long a reader lets others have their turn. */
const TURN_MS = 8;

export type PacedReader = (
  path: string,
  options?: { from?: number; isWanted?(bytes: Buffer): boolean },
) => AsyncGenerator<FileLine & { index: number }>;

/**
 * For one long piece of work through one file or many: the time that its caller spends on the lines counts too, so
 * nothing else ever waits long. `index` counts all lines from where the reading began.
 */
export function createPacedReader(): PacedReader {
  let turnBegan = performance.now();
  return async function* (path, { from, isWanted } = {}) {
    let index = 0;
    for (const batch of readLineBatches(path, from)) {
      for (const line of batch) {
        if (isWanted?.(line.bytes) ?? true) yield { ...line, index };
        index++;
        if (performance.now() - turnBegan < TURN_MS) continue;
        await nextTurn();
        turnBegan = performance.now();
      }
    }
  };
}
