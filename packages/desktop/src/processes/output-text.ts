/** Programs of Windows write UTF-16, UTF-8 or the system's code page, and do not say which. */
import { isUtf8 } from "node:buffer";
import { encodingOfText } from "@riziro/shared/text-encoding";

const codePage = new TextDecoder("gbk");

export function decodeCommandOutput(bytes: Uint8Array): string {
  const encodings = [...(looksWide(bytes) ? ["utf-16le"] : []), "utf-8", "gbk"];
  for (const encoding of encodings) {
    const text = new TextDecoder(encoding).decode(bytes);
    if (!text.includes("\uFFFD")) return text;
  }
  return new TextDecoder("utf-16le").decode(bytes);
}

function looksWide(bytes: Uint8Array): boolean {
  const hasByteOrderMark = bytes.length > 2 && bytes[0] === 0xff && bytes[1] === 0xfe;
  return hasByteOrderMark || (bytes.length > 4 && bytes[1] === 0 && bytes[3] === 0);
}

const LINE_END = 10;
const LONGEST_LINE = 64 * 1024;

/** How many of the last bytes are the beginning of a sign in UTF-8 that goes on in the next piece. */
function cutOff(bytes: Buffer): number {
  const last = bytes.subarray(-3);
  const begin = last.findLastIndex((byte) => byte >= 0xc0);
  const length = last.length - begin;
  return begin >= 0 && length < (last[begin]! >= 0xf0 ? 4 : last[begin]! >= 0xe0 ? 3 : 2) ? length : 0;
}

/**
 * Passes output on in UTF-8, as it comes. Several programs may write into one stream, so each line is read by itself: one
 * that is no UTF-8 waits for its end.
 */
export function createOutputTranslator(pass: (piece: Buffer) => void) {
  let held = Buffer.alloc(0);
  const isOfCodePage = (line: Buffer) => !isUtf8(line) && encodingOfText(line) === "gb18030";
  const translated = (line: Buffer) => (isOfCodePage(line) ? Buffer.from(codePage.decode(line)) : line);

  function passLines(bytes: Buffer): void {
    const lines: Buffer[] = [];
    for (let start = 0; start < bytes.length;) {
      const end = bytes.indexOf(LINE_END, start) + 1 || bytes.length;
      lines.push(translated(bytes.subarray(start, end)));
      start = end;
    }
    if (lines.length > 0) pass(Buffer.concat(lines));
  }

  return {
    take(this: void, piece: Buffer): void {
      const bytes = held.length > 0 ? Buffer.concat([held, piece]) : piece;
      const wholeSigns = bytes.length - cutOff(bytes);
      const isPlain = isUtf8(bytes.subarray(0, wholeSigns));
      const end = isPlain || bytes.length > LONGEST_LINE ? wholeSigns : bytes.lastIndexOf(LINE_END) + 1;
      held = Buffer.from(bytes.subarray(end));
      if (!isPlain) passLines(bytes.subarray(0, end));
      else if (end > 0) pass(bytes.subarray(0, end));
    },
    end(this: void): void {
      passLines(held);
      held = Buffer.alloc(0);
    },
  };
}
