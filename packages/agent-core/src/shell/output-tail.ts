import { stripVTControlCharacters } from "node:util";

const MOST_READ_CHARACTERS = 2_097_152;
/** Enough for so many characters of any script, behind one that has been cut. */
const bytesFor = (characters: number) => 3 * (characters + 1);

/** The end of what a command has printed. Only what is read is decoded: 200 MB of it would cost the host seconds. */
export function createOutputTail(mostCharacters = MOST_READ_CHARACTERS) {
  /** A character that has begun waits for its rest, or the other stream could come between the two. */
  const begun = { stdout: Buffer.alloc(0), stderr: Buffer.alloc(0) };
  let bytes = Buffer.alloc(0);
  let length = 0;

  function keep(piece: Buffer): void {
    if (length + piece.length > bytes.length) {
      const kept = bytes.subarray(Math.max(0, length - bytesFor(mostCharacters)), length);
      const needed = kept.length + piece.length;
      // With room to spare, so that what is kept moves seldom.
      if (needed * 1.5 > bytes.length) bytes = Buffer.alloc(needed * 2);
      length = kept.copy(bytes);
    }
    length += piece.copy(bytes, length);
  }

  return {
    append(this: void, piece: Buffer, stream: keyof typeof begun): void {
      const all = begun[stream].length > 0 ? Buffer.concat([begun[stream], piece]) : piece;
      const end = endOfWholeCharacters(all);
      keep(all.subarray(0, end));
      begun[stream] = Buffer.from(all.subarray(end));
    },
    read(wanted = mostCharacters): { output: string; isTruncated: boolean } {
      const most = Math.min(wanted, mostCharacters);
      const text = bytes.toString("utf8", Math.max(0, length - bytesFor(most)), length);
      // Half a character would make a provider refuse the request.
      return { output: stripVTControlCharacters(text.slice(-most)).toWellFormed(), isTruncated: text.length > most };
    },
  };
}

function endOfWholeCharacters(bytes: Buffer): number {
  for (let back = 1; back <= Math.min(3, bytes.length); back++) {
    // In UTF-8 a first byte has as many leading ones as its character has bytes; the others have one.
    const ones = Math.clz32(~(bytes[bytes.length - back]! << 24));
    if (ones !== 1) return ones > back ? bytes.length - back : bytes.length;
  }
  return bytes.length;
}
