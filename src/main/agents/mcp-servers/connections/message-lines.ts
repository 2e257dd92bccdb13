/** Takes messages out of what a program prints. Rubbish costs hardly more than its bytes, and never piles up. */
const LINE_END = 10;
const OPENING_BRACE = 123;
const LARGEST_MESSAGE_BYTES = 64 * 2 ** 20;
/** A greeting, or the progress of an installation. After so much of it no message will come. */
const MOST_STRAY_BYTES = 2 ** 20;
/** Some programs go on telling of their work there, between their messages. */
const MOST_STRAY_BYTES_BETWEEN = 16 * 2 ** 20;
/** What it costs to find out that a line is no message. */
const LINE_COST = 64;

/** `take` throws for what is no message, and says whether it was an answer. What nobody has asked for is stray too. */
export function createMessageLines(take: (line: string) => boolean) {
  /** Of the line that has not ended yet. */
  let pieces: Buffer[] = [];
  let pieceBytes = 0;
  let strayBytes = 0;
  let hasSpoken = false;

  function endLine(line: Buffer): void {
    if (line[0] === OPENING_BRACE) {
      try {
        const isAnswer = take(line.toString());
        hasSpoken = true;
        if (isAnswer) {
          strayBytes = 0;
          return;
        }
      } catch {
        // Counted below.
      }
    }
    strayBytes += line.length + LINE_COST;
  }

  return {
    /** The program has printed something, and no message. */
    hasOnlyStrayed: () => !hasSpoken && strayBytes + pieceBytes > 0,

    /** Throws when the program cannot be listened to any longer. */
    add(chunk: Buffer): void {
      let start = 0;
      for (let end = chunk.indexOf(LINE_END); end >= 0; end = chunk.indexOf(LINE_END, start)) {
        const rest = chunk.subarray(start, end);
        endLine(pieces.length > 0 ? Buffer.concat([...pieces, rest]) : rest);
        [pieces, pieceBytes, start] = [[], 0, end + 1];
      }
      if (start < chunk.length) {
        pieces.push(chunk.subarray(start));
        pieceBytes += chunk.length - start;
      }
      const isMessage = pieces[0]?.[0] === OPENING_BRACE;
      const mostStray = hasSpoken ? MOST_STRAY_BYTES_BETWEEN : MOST_STRAY_BYTES;
      if (strayBytes + (isMessage ? 0 : pieceBytes) > mostStray) throw new Error("It prints anything but messages");
      if (pieceBytes > LARGEST_MESSAGE_BYTES) throw new Error("Its message is too large");
    },
  };
}
