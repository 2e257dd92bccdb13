import { markReader } from "./marks";

const blocks = [
  /^#{1,6} +(?<title>[^\n]*)$/,
  /^ *(?:`{3}|~{3}).*$/,
  /^[ \t]*\|?[ \t:|-]*--[ \t:|-]*$/,
  /^(?<start>[ \t]*(?:[-*+][ \t]+|> ?|\|))/,
  /[ \t]*\|[ \t]*$/,
];

const readerFor = (isTyped: boolean) => {
  const read = markReader(
    blocks,
    ({ block, code, escaped, label, address, stress, stressed, lineEnd, title, start }, whole, before) => {
      if (address) return read(label ?? "");
      if (stressed) return isTyped && stress === "*" && /[\p{L}\p{N}]/u.test(before) ? whole : read(stressed);
      if (escaped) return isTyped ? whole : escaped;
      if (title !== undefined) return `${read(title)}\n`;
      if (lineEnd) return "\n";
      // An empty line ends a block: nothing is found over it.
      if (start) return start.includes(">") ? "" : "\n";
      return block ?? code ?? "";
    },
  );
  return read;
};
const [readWritten, readTyped] = [readerFor(false), readerFor(true)];

/**
 * What stands there for who reads a message: words without the marks of Markdown and without the addresses of links.
 * `isTyped`: a person has written it, without thinking of Markdown: 长*宽*高 keeps its stars.
 */
export const shownTextOf = (markdown: string, isTyped = false): string => (isTyped ? readTyped : readWritten)(markdown);
