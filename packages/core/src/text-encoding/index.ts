import { encodingOfText } from "../documents/plain-text";
import iconv from "iconv-lite";

/** What cannot be told from its bytes, and would be damaged when it is written back. */
const UNKNOWN = "\ufffd";
const MARK = "\ufeff";

export interface DecodedText {
  text: string;
  /** False when some bytes belong to no character: the text can be read, and not be saved. */
  isWhole: boolean;
}

/** Undefined for what is no text. */
export function decodeText(bytes: Uint8Array): DecodedText | undefined {
  const encoding = encodingOfText(bytes);
  if (!encoding) return undefined;
  const text = new TextDecoder(encoding).decode(bytes);
  return { text, isWhole: !text.includes(UNKNOWN) };
}

/** The text in the encoding that the file has had, so that the programs that know it still do. */
export function encodeLike(before: Uint8Array, text: string): Uint8Array {
  const encoding = encodingOfText(before) ?? "utf-8";
  const hasMark = new TextDecoder(encoding, { ignoreBOM: true }).decode(before.subarray(0, 4)).startsWith(MARK);
  return iconv.encode(text, encoding, { addBOM: hasMark });
}
