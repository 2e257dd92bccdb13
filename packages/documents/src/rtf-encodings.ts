/** The code page that a font's `\fcharset` stands for. */
// prettier-ignore
export const codePageOfCharset: Readonly<Record<number, number>> = {
  0: 1252, 2: 1252, 77: 10000, 128: 932, 129: 949, 134: 936, 136: 950, 161: 1253, 162: 1254, 163: 1258, 177: 1255,
  178: 1256, 186: 1257, 204: 1251, 222: 874, 238: 1250,
};

const wideEncodings: Record<number, string> = {
  932: "shift_jis",
  936: "gbk",
  949: "euc-kr",
  950: "big5",
  65001: "utf-8",
};
const decoders = new Map<string, InstanceType<typeof TextDecoder>>();

/** The font's code page holds; the document's stands in where the font names none. */
export function decodeRtfBytes(bytes: Buffer, ofFont: number | undefined, ofDocument: number): string {
  const latin = bytes.toString("latin1");
  if (!/[\x80-\xff]/.test(latin)) return latin;
  // Simple programs write Chinese under a Western font, whose own accented letters hardly ever come in pairs.
  const isWide = ofFont === 1252 && ofDocument in wideEncodings && /[\x80-\xff]{2}/.test(latin);
  const encoding = encodingOf(isWide ? ofDocument : (ofFont ?? ofDocument));
  if (!decoders.has(encoding)) decoders.set(encoding, new TextDecoder(encoding));
  return decoders.get(encoding)!.decode(bytes);
}

function encodingOf(codePage: number): string {
  if (codePage === 10000) return "macintosh";
  if (codePage === 874 || (codePage >= 1250 && codePage <= 1258)) return `windows-${codePage}`;
  return wideEncodings[codePage] ?? "windows-1252";
}
