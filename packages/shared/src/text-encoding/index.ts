/** Pages and host both have it. */
declare const TextDecoder: new (encoding?: string) => { decode(bytes: Uint8Array): string };

export type TextEncoding = "utf-8" | "utf-16le" | "utf-16be" | "gb18030";

/** As editors in China write text: UTF-8, UTF-16 with its mark, or GBK. Undefined for what is no text. */
export function encodingOfText(bytes: Uint8Array): TextEncoding | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le";
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return "utf-16be";
  if (isBinary(bytes)) return undefined;

  const utf8 = new TextDecoder().decode(bytes);
  if (!utf8.includes("\ufffd")) return "utf-8";
  // A text that was cut in the middle of a character is still in its encoding: the one with fewer faults wins. But cut
  // UTF-8 can pass for GBK without a fault, while GBK that is read as UTF-8 has hardly a Chinese character.
  const chinese = new TextDecoder("gb18030").decode(bytes);
  const faults = count(utf8, /\ufffd/g);
  const isMostlyUtf8 = faults < count(utf8, /\p{Script=Han}/gu) || faults * 20 < count(utf8, /\P{ASCII}/gu);
  return isMostlyUtf8 || faults <= count(chinese, /\ufffd/g) ? "utf-8" : "gb18030";
}

function isBinary(bytes: Uint8Array): boolean {
  if (!bytes.subarray(0, 8192).includes(0)) return false;
  // A log that is emptied while its program goes on writing begins with as many zeros as it was long.
  const start = Math.max(0, bytes.findIndex((byte) => byte !== 0) - 1);
  return isBinaryText(String.fromCharCode(...bytes.subarray(start, start + 8192)));
}

/**
 * Zeros alone do not tell: a power cut or a careless program leaves some in a log. What is no text has other control
 * characters too, or zeros everywhere, or is an archive of texts.
 */
export function isBinaryText(text: string): boolean {
  if (!text.includes("\0")) return false;
  const gaps = text.match(/\0+/g)!.length;
  // eslint-disable-next-line no-control-regex -- these are what is looked for
  if (/[\x01-\x06\x0e-\x1a\x1c-\x1f]/.test(text)) return true;
  return gaps * 8 > text.length || !/[^\0]/.test(text) || text.startsWith("ustar", 257);
}

export function decodePlainText(bytes: Uint8Array): string {
  const encoding = encodingOfText(bytes);
  if (!encoding) throw new Error("不是文本文件，也不是支持的文档格式");
  return new TextDecoder(encoding).decode(bytes);
}

const count = (text: string, characters: RegExp) => text.length - text.replace(characters, "").length;

/** Some editors on Windows begin every file with it. What reads JSON or front matter stumbles over it. */
export const withoutMark = (text: string): string => text.replace(/^\uFEFF/, "");
