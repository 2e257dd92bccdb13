/*
 * Checks that `withRaisedRuns` turns small text above or below the line into exponents and
 * indices, and leaves it plain where it is a source, a remark or a neighbouring column. `textOf`
 * lays the pieces out from left to right as items of pdfjs and joins the runs that come back.
 */
import { expect, test } from "vitest";
import { withRaisedRuns } from "./raised-runs";

/** Each text with its height and how far it stands above the line. They touch, unless there is a gap. */
const textOf = (...pieces: [text: string, height?: number, above?: number, gap?: number][]) => {
  let x = 0;
  const items = pieces.map(([str, height = 10, above = 0, gap = 0]) => {
    // A character is half as wide as high: "3.00×10" at height 10 takes 35, so the exponent after
    // it starts at 35.
    const width = (str.length * height) / 2;
    const transform = [height, 0, 0, height, x + gap, 700 + above];
    x += gap + width;
    return { str, width, transform, fontName: "f", hasEOL: false };
  });
  return withRaisedRuns(items)
    .map(({ text }) => text)
    .join("");
};

test.each([
  ["an exponent", textOf(["3.00×10"], ["−", 6, 4], ["8", 6, 4], [" m/s"]), "3.00×10⁻⁸ m/s"],
  [
    "a formula of chemistry",
    textOf(["H"], ["2", 6, -1], ["SO"], ["4", 6, -1], [" 与 Ca"], ["2+", 6, 4]),
    "H₂SO₄ 与 Ca²⁺",
  ],
  ["an exponent of an exponent", textOf(["e"], ["−x", 6, 5], ["2", 4, 8], ["dx"]), "e^(−x²)dx"],
  ["a source", textOf(["见文献"], ["[3]", 6, 4], ["。"]), "见文献[3]。"],
  ["a small word on the line", textOf(["合计"], ["12", 7]), "合计12"],
  ["a number in the next column", textOf(["单价"], ["12", 6, 3, 40]), "单价12"],
  ["a sentence beside a large letter", textOf(["T", 20], ["he beginning of it all", 10, 8]), "The beginning of it all"],
  ["a small remark in Chinese", textOf(["总额"], ["含税", 6, 4]), "总额含税"],
])("%s is read as it is meant", (_, text, meant) => expect(text).toBe(meant));
