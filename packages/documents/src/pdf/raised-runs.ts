/** A PDF only says where its letters stand: exponents are small ones that touch what stands before them, above its foot. */
import { raisedText, type Raise } from "../raised-text";
import type { TextRun } from "./garbled-text";

/** As the PDF library tells them. */
interface PdfText {
  str: string;
  fontName: string;
  hasEOL: boolean;
  width: number;
  /** From the letters to the page: the last two numbers are where they begin, the two before them how high they are. */
  transform: number[];
}

/** Measured in heights of the letters before. */
const SMALLER = { from: 0.4, to: 0.8 };
const ABOVE = { from: 0.2, to: 0.75 };
const BELOW = { from: -0.45, to: -0.05 };
const WIDEST_GAP = 0.3;
/** Longer ones are a line of their own beside a large letter. */
const LONGEST = 16;

const isIn = (value: number, { from, to }: { from: number; to: number }) => value >= from && value <= to;
const isShort = (text: string) => text.trim().length <= LONGEST && !/\p{Script=Han}/u.test(text);

function raiseOf({ str, transform }: PdfText, before: PdfText | undefined): Raise | undefined {
  // Behind tall brackets and roots stands what is in them.
  if (!before || !isShort(str) || !/[\p{L}\p{M}\p{N}\p{Pe}\p{Pf}%′]\s*$/u.test(before.str)) return undefined;
  const [, , upX = 0, upY = 0, x = 0, y = 0] = before.transform;
  const height = Math.hypot(upX, upY);
  const [right, up] = [transform[4]! - x, transform[5]! - y];
  const above = (right * upX + up * upY) / height ** 2;
  const gap = (right * upY - up * upX) / height ** 2 - before.width / height;
  if (!isIn(Math.hypot(transform[2]!, transform[3]!) / height, SMALLER) || Math.abs(gap) > WIDEST_GAP) return undefined;
  return isIn(above, ABOVE) ? "sup" : isIn(above, BELOW) ? "sub" : undefined;
}

const isBeside = (item: PdfText, before: PdfText) =>
  [3, 5].every((place) => Math.abs(item.transform[place]! - before.transform[place]!) < 0.1);

export function withRaisedRuns(items: readonly PdfText[]): TextRun[] {
  const runs: TextRun[] = [];
  /** What stands on the line itself, and what is raised behind it. */
  let foot: PdfText | undefined;
  let raised: { raise: Raise; text: string; last: PdfText } | undefined;

  function endRaised(): void {
    if (raised) runs.push({ text: raisedText(raised.text, raised.raise), font: raised.last.fontName });
    raised = undefined;
  }
  for (const item of items) {
    const { str: text, fontName: font, hasEOL } = item;
    const further = raised && raiseOf(item, raised.last);
    if (raised && text.trim() && (further || isBeside(item, raised.last))) {
      raised = further
        ? { ...raised, text: raised.text + raisedText(text, further) }
        : { ...raised, text: raised.text + text, last: item };
    } else {
      endRaised();
      const raise = text.trim() ? raiseOf(item, foot) : undefined;
      if (raise) raised = { raise, text, last: item };
      else if (text) runs.push({ text, font });
      if (!raise && text.trim()) foot = item;
    }
    if (!hasEOL) continue;
    endRaised();
    runs.push({ text: "\n", font });
    foot = undefined;
  }
  endRaised();
  return runs;
}
