import type { Mark, Node } from "@tiptap/pm/model";

/** What stands between the same signs: the words of a link, code, a whole paragraph. */
export interface Group {
  /** Its places in the block, … */
  from: number;
  to: number;
  /** … where it begins and ends in the text, with its signs, … */
  start: number;
  end: number;
  /** … and without them. */
  innerStart: number;
  innerEnd: number;
  /** What the signs mean, … */
  mark?: Mark;
  /** … with what those around them do. */
  marks: readonly Mark[];
}

/** Where each letter of a block stands in its text. A sign may be written with several, or be none of the block's. */
export interface Letters {
  /** The letters themselves; a line end counts as one. */
  shown: string;
  /** Beginning and end of each in the text. */
  spans: number[];
  /** Those further in come first, and the whole block last. None when the parser does not tell where things stand. */
  groups: Group[];
}

export const shownLetters = (block: Node) => block.textBetween(0, block.content.size, undefined, "\uFFFC");

const reference = /&(?:#\d{1,7}|#[xX][\da-fA-F]{1,6}|[A-Za-z][\dA-Za-z]{1,31});/y;
const lengths = new Map<string, number>();

/** How many letters `&…;` stands for; none when it stands for itself. */
function lengthOfReference(written: string): number {
  if (!lengths.has(written)) {
    const { textContent } = new DOMParser().parseFromString(written, "text/html").body;
    lengths.set(written, textContent === written ? 0 : textContent.length);
  }
  return lengths.get(written)!;
}

/**
 * Finds the letters of `value`, which was read from `text` at `from`. What the reader has dropped is passed over.
 * Undefined where it was not written this way.
 */
export function findLetters(value: string, text: string, from: number, isCode: boolean): number[] | undefined {
  const spans: number[] = [];
  let at = from;
  for (let place = 0; place < value.length;) {
    const letter = value[place]!;
    let end = at + 1;
    let count = 1;
    reference.lastIndex = at;
    const referred = !isCode && text[at] === "&" ? reference.exec(text)?.[0] : undefined;
    const referredLength = referred ? lengthOfReference(referred) : 0;
    if (referredLength > 0) {
      end = at + referred!.length;
      count = referredLength;
    } else if (
      text[at] === "\\" &&
      text[at + 1] === letter &&
      (isCode ? letter === "|" : /[!-/:-@[-`{-~]/.test(letter))
    ) {
      end = at + 2;
    } else if (text[at] !== letter && !(isCode && letter === " " && text[at] === "\n")) {
      if (!/\s/.test(text[at] ?? "")) return undefined;
      at++;
      continue;
    }
    for (; count > 0; count--, place++) spans.push(at, end);
    at = end;
  }
  return spans;
}

/**
 * The same letters for a block that says the same with other blanks: those at the end of a line have just been typed, and
 * no reader sees them.
 */
export function fitLetters(letters: Letters, wanted: string, text: string): Letters | undefined {
  const { shown, spans, groups } = letters;
  if (shown === wanted) return letters;
  const fitted: number[] = [];
  /** Where each letter has come to stand. */
  const places: number[] = [];
  let at = 0;
  const whole = groups.at(-1);
  if (!whole) return undefined;
  let end = whole.innerStart;
  for (const letter of wanted) {
    // A pair of units is one letter here, and stands in both texts. A heading has a blank for the end of a line.
    if (shown.startsWith(letter, at) || (letter === "\uFFFC" && shown[at] === " ")) {
      for (let unit = 0; unit < letter.length; unit++, at++) {
        places.push(fitted.length / 2);
        fitted.push(spans[2 * at]!, spans[2 * at + 1]!);
      }
      end = fitted.at(-1)!;
    } else if (/\s/.test(letter)) {
      const next = /[ \t\u00A0]/.test(text[end] ?? "") ? end + 1 : end;
      fitted.push(end, next);
      end = next;
    } else return undefined;
  }
  if (at < shown.length) return undefined;
  places.push(fitted.length / 2);
  // Blanks that have been typed behind a group are none of its own.
  const moved = groups.map((group) => ({
    ...group,
    from: places[group.from]!,
    to: group.to > group.from ? places[group.to - 1]! + 1 : places[group.to]!,
  }));
  const innerEnd = Math.max(whole.innerEnd, end);
  return { shown: wanted, spans: fitted, groups: moved.with(-1, { ...whole, to: wanted.length, innerEnd }) };
}
