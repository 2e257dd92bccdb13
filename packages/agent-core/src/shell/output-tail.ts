import { StringDecoder } from "node:string_decoder";
import { stripVTControlCharacters } from "node:util";

export const MOST_KEPT_CHARACTERS = 2_097_152;

/** The end of what a command has printed, at a cost that does not grow with the rest. */
export function createOutputTail() {
  const decoders = { stdout: new StringDecoder(), stderr: new StringDecoder() };
  let text = "";
  let hasDropped = false;

  return {
    append(this: void, piece: Buffer, stream: keyof typeof decoders): void {
      text += decoders[stream].write(piece);
      // Cutting copies, so it is done seldom.
      if (text.length < 2 * MOST_KEPT_CHARACTERS) return;
      text = text.slice(-MOST_KEPT_CHARACTERS);
      hasDropped = true;
    },
    read(most = MOST_KEPT_CHARACTERS): { output: string; isTruncated: boolean } {
      const tail = text.slice(-Math.min(most, MOST_KEPT_CHARACTERS));
      // Half a character would make a provider refuse the request.
      const output = stripVTControlCharacters(tail).toWellFormed();
      return { output, isTruncated: hasDropped || tail.length < text.length };
    },
  };
}
