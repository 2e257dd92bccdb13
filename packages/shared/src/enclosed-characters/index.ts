/**
 * A field of such a character is short, and so is each step of the search: other fields go on for megabytes, which
 * would be too deep for an expression.
 */
const field =
  /<w:r\b(?:(?!<\/w:r>).){0,3000}?fldCharType="begin"(?:(?!fldCharType="(?:begin|end)").){0,9000}fldCharType="end"(?:(?!<\/w:r>).){0,3000}<\/w:r>/gs;
const formula = /^\s*eq\s*\\o\s*\\ac\((.)[,;](.{1,4})\)\s*$/iu;

/**
 * Word writes a character in a circle as a formula that lays one over the other and has no result. Here they become
 * letters, in the XML of a document's part.
 */
export function withEnclosedCharacters(xml: string): string {
  if (!xml.includes("\\ac(")) return xml;
  return xml.replace(field, (runs) => {
    const written = Array.from(runs.matchAll(/<w:instrText[^>]*>([^<]*)/g), ([, text]) => text).join("");
    const [, shape = "", content = ""] = formula.exec(written) ?? [];
    if (!content) return runs;
    // The letter inside the circle is smaller than the text around it; the first run is not.
    const [first = ""] = runs.split("</w:r>", 1);
    const look = /<w:rPr>.*<\/w:rPr>/s.exec(first)?.[0] ?? "";
    return `<w:r>${look}<w:t>${enclosed(shape, content)}</w:t></w:r>`;
  });
}

const numerals = "一二三四五六七八九十";

function enclosed(shape: string, content: string): string {
  if (/[□▢]/.test(shape)) return `${content}\u20de`;
  if (/[△▲]/.test(shape)) return `${content}\u20e4`;
  if (/[◇◆]/.test(shape)) return `${content}\u20df`;
  const number = Number(content);
  if (number >= 1 && number <= 50) {
    const first = number <= 20 ? 0x2460 : number <= 35 ? 0x3251 - 20 : 0x32b1 - 35;
    return String.fromCodePoint(first + number - 1);
  }
  if (numerals.includes(content)) return String.fromCodePoint(0x3280 + numerals.indexOf(content));
  return `${content}\u20dd`;
}
