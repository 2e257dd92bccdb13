import { setImmediate as nextTurn } from "node:timers/promises";
import { linesIn, readWholeLines, type FileLine } from "./line-batches";

/** After so long a reader lets others have their turn. */
const TURN_MS = 8;

/** With `holding`, only the lines whose bytes it matches, each byte as one character; the others cost next to nothing. */
export type PacedReader = (path: string, options?: { from?: number; holding?: RegExp }) => AsyncGenerator<FileLine>;

/**
 * For one long piece of work through one file or many: the time that its caller spends on the lines counts too, so
 * nothing else ever waits long.
 */
export function createPacedReader(): PacedReader {
  let turnBegan = performance.now();
  const isTurnOver = () => performance.now() - turnBegan >= TURN_MS;
  async function giveWay(): Promise<void> {
    await nextTurn();
    turnBegan = performance.now();
  }
  return async function* (path, { from, holding } = {}) {
    for (const batch of readWholeLines(path, from)) {
      for (const line of holding ? linesHolding(holding, batch) : linesIn(batch.bytes, batch.start)) {
        yield line;
        if (isTurnOver()) await giveWay();
      }
      if (isTurnOver()) await giveWay();
    }
  };
}

function* linesHolding(wanted: RegExp, { bytes, start }: FileLine): Generator<FileLine> {
  const text = bytes.toString("latin1");
  const pattern = new RegExp(wanted, `${wanted.flags}g`);
  for (let found = pattern.exec(text); found; found = pattern.exec(text)) {
    const begin = text.lastIndexOf("\n", found.index) + 1;
    const newline = text.indexOf("\n", found.index);
    const end = newline === -1 ? text.length : newline;
    yield { start: start + begin, bytes: bytes.subarray(begin, end) };
    pattern.lastIndex = end + 1;
  }
}
