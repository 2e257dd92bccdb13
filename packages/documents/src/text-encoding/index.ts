import { encodingOfText } from "@riziro/shared/text-encoding";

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

export type EncodeLike = (before: Uint8Array, text: string) => Uint8Array;

/**
 * Gives a text the encoding that its file has had, so that the programs that know it still do. The tables for that load
 * when something is written.
 */
export async function loadEncoder(): Promise<EncodeLike> {
  const { default: iconv } = await import("iconv-lite");
  return (before, text) => {
    const encoding = encodingOfText(before) ?? "utf-8";
    const hasMark = new TextDecoder(encoding, { ignoreBOM: true }).decode(before.subarray(0, 4)).startsWith(MARK);
    return iconv.encode(text, encoding, { addBOM: hasMark });
  };
}
