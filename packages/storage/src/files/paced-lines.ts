import { setImmediate as nextTurn } from "node:timers/promises";
import { BATCH_BYTES, linesIn, readWholeLines, type FileLine } from "./line-batches";

/** After so long a reader lets others have their turn. */
const TURN_MS = 8;

export interface LineFilter {
  /** Only the lines whose bytes it matches, each byte as one character; the others cost next to nothing. */
  holding?: RegExp;
  /** One of each of these groups stands in each such line: to look for bytes is faster still. */
  marks?: readonly (readonly Buffer[])[];
}

type PacedReader = (path: string, options?: LineFilter & { from?: number }) => AsyncGenerator<FileLine>;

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
  async function* linesOf(batches: Iterable<FileLine>, lines: (batch: FileLine) => Iterable<FileLine>) {
    for (const batch of batches) {
      for (const line of lines(batch)) {
        yield line;
        if (isTurnOver()) await giveWay();
      }
      if (isTurnOver()) await giveWay();
    }
  }
  /** New memory for each of a thousand files would cost more than reading them. */
  let spareRoom: Buffer | undefined;

  return async function* (path, { from, holding, marks } = {}) {
    if (!holding) return yield* linesOf(readWholeLines(path, from), ({ bytes, start }) => linesIn(bytes, start));
    const room = spareRoom ?? Buffer.allocUnsafe(BATCH_BYTES);
    spareRoom = undefined;
    try {
      yield* linesOf(readWholeLines(path, from, room), (batch) =>
        marks?.some((group) => !group.some((mark) => batch.bytes.includes(mark))) ? [] : linesHolding(holding, batch),
      );
    } finally {
      spareRoom = room;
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
    yield { start: start + begin, bytes: Buffer.from(bytes.subarray(begin, end)) };
    pattern.lastIndex = end + 1;
  }
}
