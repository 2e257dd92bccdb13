import { BLOB_REFS_KEY } from "@riziro/shared/agent-messages";
import { wordsOf, writtenForms, writtenPattern } from "@riziro/shared/text-search";
import type { LineFilter } from "../files/paced-lines";

/** So much of a word tells most lines apart from those that hold it. */
const KEY_LENGTH = 12;

/**
 * Finds the lines in which a message can hold a text, however it is written there: it is many times as fast as parsing
 * each.
 */
export function linesThatMayHold(query: string): LineFilter {
  // The words of a query can stand apart.
  const [word = query] = wordsOf(query);
  const key = word.slice(0, KEY_LENGTH).replace(/[\ud800-\udbff]$/, "");
  // A reference can hide any text.
  const holding = new RegExp(`${writtenPattern(key, { between, anyOf })}|${BLOB_REFS_KEY}`);
  return { holding, marks: marksOf(key) };
}

/** This end of the key begins with a rare letter, and so is found fast. */
const BLOB_MARK = Buffer.from(BLOB_REFS_KEY.slice(BLOB_REFS_KEY.indexOf("B")));

/** A sign as it lies there. Other programs write what is not ASCII as an escape, with small digits or capitals. */
function storedForms(sign: string): Buffer[] {
  if (sign < "\x80") return [Buffer.from(JSON.stringify(sign).slice(1, -1))];
  const digits = Array.from({ length: sign.length }, (_, unit) => sign.charCodeAt(unit).toString(16).padStart(4, "0"));
  const escapes = new Set([digits, digits.map((each) => each.toUpperCase())].map((each) => `\\u${each.join("\\u")}`));
  return [sign, ...escapes].map((form) => Buffer.from(form));
}

const byteIn = (byte: number) => `\\x${byte.toString(16).padStart(2, "0")}`;
const exactly = (form: Buffer) => Array.from(form, byteIn).join("");

const FEW = 8;

/**
 * Latin letters have a hundred forms each, so these are only told by their first two bytes: to look closer would take
 * longer than to parse the few lines in which another sign stands there.
 */
function anyOf(signs: readonly string[]): string {
  if (signs.length <= FEW) return `(?:${signs.flatMap(storedForms).map(exactly).join("|")})`;
  const seconds = new Map<number, Set<number>>();
  const plain = signs
    .filter((sign) => sign < "\x80")
    .flatMap(storedForms)
    .map(exactly);
  const ascii = plain.some((form) => form.length > 4) ? plain : [`[${plain.join("")}]`];
  for (const [first, second] of signs.filter((sign) => sign >= "\x80").map((sign) => Buffer.from(sign))) {
    seconds.set(first!, (seconds.get(first!) ?? new Set()).add(second!));
  }
  const others = Array.from(
    seconds,
    ([first, its]) => `${byteIn(first)}[${Array.from(its, byteIn).join("")}][\\x80-\\xbf]{0,2}`,
  );
  return `(?:${[...ascii, ...others, String.raw`\\u(?!00[01])[\da-fA-F]{4}`].join("|")})`;
}

/** What stands between the letters of a word and is not seen: marks of Markdown, addresses, blanks and accents. */
function between(_: string, after: string): string {
  const marks = Array.from(" *_~`[!>#|-", (mark) => (mark === after ? "" : `\\${mark}`)).join("");
  const backslash = after === "\\" ? "" : "|\\\\\\\\";
  const unseen =
    "\\xc2[\\xa0\\xad]|\\xcc.|\\xcd[\\x80-\\xaf]|\\xe2\\x80.|\\xe2\\x81[\\x9f-\\xa4]|\\xe3\\x80\\x80|\\xef\\xbb\\xbf|\\xef\\xb8[\\x80-\\x8f]";
  const escapes = "\\\\u(?:00a0|00ad|03[0-6].|20..|3000|feff|fe0.)";
  return `(?:[${marks}]|\\\\[nrt]${backslash}|${unseen}|${escapes}|\\]\\([^)\\s"]*\\)|<br>){0,40}`;
}

/**
 * For each Chinese letter, in which bytes it can be there: to look for these is faster still. Latin letters have too many
 * forms for that.
 */
function marksOf(key: string): Buffer[][] {
  return Array.from(key)
    .filter((sign) => /(?=[^\0-\x7f])\p{Lo}/u.test(sign))
    .map((sign) => [...writtenForms(sign).flatMap(storedForms), BLOB_MARK]);
}
