/** Texts as pieces that are found again wherever they stand: moved, sorted, indented or wrapped otherwise. */
import { decodeText } from "@riziro/desktop/text-encoding";

const isWord = (sign: string | undefined) => sign !== undefined && /\w/.test(sign);
const plain = (text: string) => text.replaceAll(/\s+/g, " ").trim();

/** Undefined for what is no text. */
export const textOf = (bytes: Buffer): string | undefined => decodeText(bytes)?.text;

/** Its lines. Those without a letter or a number say nothing. */
export const piecesOf = (text: string): string[] =>
  text
    .split(/\r\n?|\n/)
    .map(plain)
    .filter((line) => /[\p{L}\p{N}]/u.test(line));

/** Those of the wanted pieces that stand in the text, also inside its lines if asked for: that takes much longer. */
export function piecesIn(text: string, wanted: ReadonlySet<string>, inLines: boolean): string[] {
  const lines = new Set(piecesOf(text));
  if (!inLines) return [...lines].filter((line) => wanted.has(line));
  const flat = plain(text);
  return [...wanted].filter((piece) => lines.has(piece) || standsIn(flat, piece));
}

function standsIn(text: string, piece: string): boolean {
  for (let at = text.indexOf(piece); at !== -1; at = text.indexOf(piece, at + 1)) {
    const end = at + piece.length;
    const isInWord = (isWord(text[at - 1]) && isWord(piece[0])) || (isWord(text[end]) && isWord(piece.at(-1)));
    if (!isInWord) return true;
  }
  return false;
}
