import { isUtf8 } from "node:buffer";
import { encodingOfText, withoutMark } from "@riziro/shared/text-encoding";

/** The sign for bytes that cannot be told, and would be damaged when they are written back. */
const UNKNOWN = "\ufffd";
const MARK = "\ufeff";

interface DecodedText {
  text: string;
  /** False when some bytes belong to no character: the text can be read, and not be saved. */
  isWhole: boolean;
}

/** Undefined for bytes that are no text. */
export function decodeText(bytes: Uint8Array): DecodedText | undefined {
  const encoding = encodingOfText(bytes);
  if (!encoding) return undefined;
  const text = new TextDecoder(encoding).decode(bytes);
  return { text, isWhole: !text.includes(UNKNOWN) };
}

/** Whether a program that decodes it knows what stands there, and can write it back. */
export const isLegible = (bytes: Uint8Array): boolean => isUtf8(bytes) || decodeText(bytes)?.isWhole === true;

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
    const isOfWindows = encoding === "gb18030" && text.includes("€") && isGbk(before) && isGbk(text);
    return iconv.encode(text, isOfWindows ? "gbk" : encoding, { addBOM: hasMark });
  };
  /** GBK and GB18030 differ in the euro sign, and programs that know one have no sign in the other's place. */
  function isGbk(content: Uint8Array | string): boolean {
    const text = typeof content === "string" ? content : iconv.decode(content, "gb18030");
    const bytes = iconv.encode(text, "gbk");
    return typeof content === "string" ? iconv.decode(bytes, "gbk") === text : bytes.equals(content);
  }
}

/** The bytes of a text that takes the place of `before`. Most files are plain UTF-8, and need no tables. */
export async function encodeAsBefore(before: Uint8Array, text: string): Promise<Uint8Array> {
  const isPlain = isUtf8(before) && before[0] !== 0xef;
  return isPlain ? Buffer.from(text) : (await loadEncoder())(before, withoutMark(text));
}
