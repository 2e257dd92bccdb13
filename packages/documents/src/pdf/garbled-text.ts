/**
 * A PDF font that does not say which characters its shapes are gives numbers for text. That is a matter of the font,
 * so fonts are judged, by all that the document writes in them.
 */

export interface TextRun {
  text: string;
  font: string;
}

interface JudgedPage {
  /** With a mark in the place of what is garbled. */
  text: string;
  /** Characters other than blanks. */
  length: number;
  garbledLength: number;
}

export const GARBLED_MARK = "[乱码]";

/** Fonts of formulas and ornaments are as unreadable, but their signs stand alone and are a small part of a page. */
const WORD = /\S{4,}/gu;
const GARBLED_IN_WORDS = 20;
const GARBLED_SHARE = 0.5;
const SHORTEST_PAGE = 8;

export function judgePages(pages: readonly (readonly TextRun[])[]): JudgedPage[] {
  const textOfFont = new Map<string, string>();
  for (const { font, text } of pages.flat()) textOfFont.set(font, `${textOfFont.get(font) ?? ""} ${text}`);
  const unreadable = new Set([...textOfFont].filter(([, text]) => isUnreadable(text)).map(([font]) => font));

  return pages.map((runs) => {
    const plain = runs.map(({ text }) => text).join("");
    const garbled = wordsOf(runs.filter(({ font }) => unreadable.has(font)));
    const garbledLength = lengthOf(garbled);
    const length = garbledLength + lengthOf(wordsOf(runs.filter(({ font }) => !unreadable.has(font))));
    const isMostOfPage = garbledLength >= Math.max(SHORTEST_PAGE, length * GARBLED_SHARE);
    const isGarbled = isMostOfPage || lengthOf(garbled.match(WORD)?.join("") ?? "") >= GARBLED_IN_WORDS;
    return isGarbled
      ? { text: marked(runs, unreadable), length, garbledLength }
      : { text: plain, length, garbledLength: 0 };
  });
}

function marked(runs: readonly TextRun[], unreadable: ReadonlySet<string>): string {
  let page = "";
  let isInMark = false;
  for (const { font, text } of runs) {
    if (text.trim() === "") page += isInMark && !text.includes("\n") ? "" : text;
    else if (!unreadable.has(font)) [page, isInMark] = [page + text, false];
    else if (!isInMark) [page, isInMark] = [page + GARBLED_MARK + (text.endsWith("\n") ? "\n" : ""), true];
  }
  return page.replace(/\n{2,}/g, "\n");
}

/**
 * Tall brackets are built of pieces, and dotted lines and rules repeat one sign. An unbroken row of "no character" is
 * lost text, though.
 */
const withoutDrawings = (text: string) =>
  text.replace(/[\uf8e5-\uf8fe]/g, "").replace(/([^\s\p{Cc}\ufffd\uffff])\1{3,}|(\S)(?: \2){3,}/gu, "$1$2");
const wordsOf = (runs: readonly TextRun[]) => withoutDrawings(runs.map(({ text }) => text).join(" "));
const count = (text: string, characters: RegExp) => text.match(characters)?.length ?? 0;
const lengthOf = (text: string) => count(text, /\S/gu);

function isUnreadable(written: string): boolean {
  const text = withoutDrawings(written);
  const length = lengthOf(text);
  const meaningless = count(text, /(?!\s)[\p{Cc}\p{Cn}\p{Co}\p{Cs}\ufffd]/gu);
  // The bytes of Chinese or Russian text, each taken for a Western letter.
  const highBytes = count(text, /(?![·×÷°±])[¡-ÿ]/g);
  const rare = (text.match(/[\u3400-\u9fff]/g) ?? []).filter((character) => !commonHan().has(character)).length;
  return (
    meaningless > length * 0.12 ||
    meaningless + highBytes > length * 0.55 ||
    rare > length * 0.3 ||
    countChangesOfScript(text) > length * 0.15
  );
}

/** Scripts that good text mixes within a word are one: Chinese and Japanese with Western terms, formulas with Greek. */
const FAMILIAR = /[\p{sc=Latin}\p{sc=Greek}\p{sc=Common}\p{sc=Inherited}\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Bopo}]/u;

/** The numbers of shapes, read as characters, leap from one alphabet to the next. */
function countChangesOfScript(text: string): number {
  let changes = 0;
  for (const [word] of text.matchAll(/(?:(?!\p{ASCII})[\p{L}\p{M}])+/gu)) {
    const scripts = [...word].map(scriptOf);
    changes += scripts.filter((script, index) => index > 0 && script !== scripts[index - 1]).length;
  }
  return changes;
}

function scriptOf(letter: string): string | number {
  if (FAMILIAR.test(letter)) return "familiar";
  // Most other scripts fit into one block of Unicode.
  return /\p{sc=Hangul}/u.test(letter)
    ? "hangul"
    : /\p{sc=Arabic}/u.test(letter)
      ? "arabic"
      : letter.codePointAt(0)! >> 8;
}

let common: Set<string> | undefined;

/** The everyday characters of the mainland, Taiwan and Japan, which their old encodings put first. */
function commonHan(): Set<string> {
  if (common) return common;
  common = new Set();
  for (const [encoding, firstLead, lastLead, firstTrail] of [
    ["gbk", 0xb0, 0xf7, 0xa1],
    ["big5", 0xa4, 0xc6, 0x40],
    ["euc-jp", 0xb0, 0xcf, 0xa1],
  ] as const) {
    const decoder = new TextDecoder(encoding);
    for (let lead: number = firstLead; lead <= lastLead; lead++) {
      for (let trail: number = firstTrail; trail < 0xff; trail++)
        common.add(decoder.decode(Uint8Array.of(lead, trail)));
    }
  }
  return common;
}
