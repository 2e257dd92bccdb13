/** Text as editors in China write it: UTF-8, UTF-16 with its mark, or GBK. Throws for what is no text. */
export function decodePlainText(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  if (bytes.subarray(0, 8192).includes(0)) throw new Error("不是文本文件，也不是支持的文档格式");

  const utf8 = new TextDecoder().decode(bytes);
  if (!utf8.includes("\ufffd")) return utf8;
  // A log that was cut in the middle of a character is still in its encoding: the one with fewer faults wins.
  const chinese = new TextDecoder("gb18030").decode(bytes);
  const faults = count(utf8, /\ufffd/g);
  const isMostlyUtf8 = faults * 20 < count(utf8, /\P{ASCII}/gu);
  return isMostlyUtf8 || faults <= count(chinese, /\ufffd/g) ? utf8 : chinese;
}

const count = (text: string, characters: RegExp) => text.length - text.replace(characters, "").length;
