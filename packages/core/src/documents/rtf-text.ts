/** Groups that describe the document and hold none of its words. */
const ignoredGroups = new Set(
  `fonttbl colortbl stylesheet info pict object themedata colorschememapping latentstyles datastore generator
  listtable listoverridetable rsidtbl mmathPr wgrffmtfilter xmlnstbl fldinst`.split(/\s+/),
);
const breaks = new Map([
  ...["par", "pard", "line", "sect", "page", "row", "trowd"].map((word) => [word, "\n"] as const),
  ...["tab", "cell"].map((word) => [word, "\t"] as const),
]);
const encodings: Record<string, string> = { 932: "shift_jis", 936: "gbk", 949: "euc-kr", 950: "big5", 65001: "utf-8" };

/** `source` has one character for each byte of the file. */
export function rtfToPlainText(source: string): string {
  // Sticky, so each match starts where the last one ended and nothing is skipped. A control word
  // takes one following space with it, as that space is only its delimiter.
  const token = /\\(?:'(?<byte>[\da-fA-F]{2})|(?<word>[a-zA-Z]+)(?<number>-?\d+)? ?|(?<symbol>[{}\\*]))?|[^]/y;
  // One unit of fallback text. A bare brace does not match, so skipping cannot run out of the
  // group.
  const fallbackUnit = /\\'[\da-fA-F]{2}|\\[{}\\]|[^{}]/y;
  const decode = decoderOf(/\\ansicpg(\d+)/.exec(source)?.[1]);
  let text = "";
  /** A Chinese character is two escapes, so bytes wait until something else follows. */
  let bytes: number[] = [];
  let depth = 0;
  // Depth of the group being ignored, or undefined while text is kept.
  let ignoredDepth: number | undefined;
  let fallbackLength = 1;

  function writeByte(byte: number): void {
    if (ignoredDepth === undefined) bytes.push(byte);
  }
  function write(characters: string): void {
    if (ignoredDepth !== undefined) return;
    // Waiting bytes are decoded together and go before the new characters: in code page 936,
    // `\'d6\'d0` becomes 中 only as a pair.
    text += decode(Buffer.from(bytes)) + characters;
    bytes = [];
  }

  for (let match = token.exec(source); match; match = token.exec(source)) {
    const [found] = match;
    const { byte, word, number, symbol } = match.groups!;
    if (found === "{") depth++;
    else if (found === "}") {
      // Ignoring that began at depth 2 ends when a brace brings the depth to 1; groups nested
      // deeper do not end it.
      if (--depth < (ignoredDepth ?? -Infinity)) ignoredDepth = undefined;
    } else if (symbol === "*" || (word && ignoredGroups.has(word))) ignoredDepth ??= depth;
    else if (symbol) writeByte(symbol.charCodeAt(0));
    else if (byte) writeByte(parseInt(byte, 16));
    else if (word === "u" && number) {
      // Codes above 32767 are written as negative numbers, and fromCharCode wraps them: -10179
      // becomes 55357, the first half of a surrogate pair.
      write(String.fromCharCode(Number(number)));
      // What follows stands in for the character in readers that know no Unicode.
      fallbackUnit.lastIndex = token.lastIndex;
      for (let left = fallbackLength; left > 0 && fallbackUnit.test(source); left--) {
        token.lastIndex = fallbackUnit.lastIndex;
      }
    } else if (word === "uc") fallbackLength = Number(number) < 0 ? fallbackLength : Number(number ?? 1);
    else if (word) write(breaks.get(word) ?? "");
    else if (!"\\\r\n".includes(found)) writeByte(found.charCodeAt(0));
  }
  // Bytes at the very end have nothing after them to trigger their decoding, so it is done here.
  return (text + decode(Buffer.from(bytes)))
    .replace(/[ \t]{2,}/g, " ")
    .replace(/[ \t]?\n[ \t]?/g, "\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

/**
 * Without a code page, or with one not listed, each byte becomes the character of the same code.
 */
function decoderOf(codePage = ""): (bytes: Buffer) => string {
  const encoding = /^125[0-8]$/.test(codePage) ? `windows-${codePage}` : encodings[codePage];
  if (!encoding) return (bytes) => bytes.toString("latin1");
  const decoder = new TextDecoder(encoding);
  return (bytes) => decoder.decode(bytes);
}
