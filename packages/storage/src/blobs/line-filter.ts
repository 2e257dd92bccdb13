import { BLOB_REFS_KEY } from "@riziro/shared/agent-messages";
import { searchPattern, wordsOf } from "@riziro/shared/conversations";
import type { LineFilter } from "../files/paced-lines";

/** Finds the lines in which a text can stand, by their bytes: it is many times as fast as parsing each. */
export function linesThatMayHold(query: string): LineFilter {
  // The words of a query can stand apart.
  const [word = query] = wordsOf(query);
  // A reference can hide any text.
  return { holding: new RegExp(`${Array.from(word, formsOf).join("")}|${BLOB_REFS_KEY}`, "i"), marks: marksOf(word) };
}

/** This end of the key begins with a rare letter, and so is found fast. */
const BLOB_MARK = BLOB_REFS_KEY.slice(BLOB_REFS_KEY.indexOf("B"));

/** Only texts without capitals, such as Chinese, have the same bytes wherever they stand. */
function marksOf(word: string): Buffer[] | undefined {
  const [plain] = word.match(/(?:(?=[^\0-\x7f])\p{Lo})+/u) ?? [];
  if (!plain) return undefined;
  const code = plain.charCodeAt(0).toString(16).padStart(4, "0");
  // The digits of an escape can be capitals.
  return [plain, `\\u${/^\d*/.exec(code)![0]}`, BLOB_MARK].map((mark) => Buffer.from(mark));
}

function formsOf(character: string): string {
  if (/[a-z\d]/i.test(character)) return character;
  // An upper case letter outside of ASCII has other bytes than the lower case one, so there any will do.
  if (character.toLowerCase() !== character.toUpperCase()) return ".{1,12}";
  const bytes = Buffer.from(JSON.stringify(character).slice(1, -1)).toString("latin1");
  // Other programs write what is not ASCII as escapes.
  const escaped = character.replace(/[^]/g, (unit) => `\\\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`);
  return `(?:${searchPattern(bytes).source}|${escaped})`;
}
