import { changeMarks, isSwitchedOn, withChanges } from "../change-marks";
import { raiseMarks, raiseNamed, withRaisedText, type Raise } from "../raised-text";
import type { Archive, Attributes } from "./archive";
import { createFormulaReader } from "./formula-text";
import { symbolText } from "./symbol-fonts";

const marks = new Map(
  Object.entries({ tab: "\t", ptab: "\t", br: "\n", cr: "\n", "line-break": "\n", s: " ", noBreakHyphen: "-" }),
);
const paragraphs = new Set(["p", "h"]);
const cells = new Set(["tc", "table-cell", "covered-table-cell"]);
const rows = new Set(["tr", "table-row"]);
/** Tab stops, second copies for older programs, what was struck out, and phonetic guides. */
const unseen = new Set(["tabs", "tabLst", "Fallback", "tracked-changes", "rt", "ruby-text"]);
/** A sheet says of its last empty cell that it repeats thousands of times. */
const MAX_REPEATS = 256;

/** What is to be read where an element begins and where it ends, beside its own text. */
export interface Additions {
  open(name: string, attributes: Attributes): string;
  close(name: string): string;
  /** Hears of every text, also of those that nobody sees. */
  text?(text: string, parent: string): void;
}

/** Word names it, PowerPoint says how far in thousandths. */
function raiseOf(name: string, { baseline, "w:val": value }: Attributes): Raise | undefined {
  if (name === "vertAlign") return raiseNamed(value);
  return Number(baseline) > 0 ? "sup" : Number(baseline) < 0 ? "sub" : undefined;
}

/** Word has an element for it, PowerPoint says it with the other looks. */
const isStrike = (name: string, { strike = "none", "w:val": value }: Attributes) =>
  /^d?strike$/.test(name) ? isSwitchedOn(value) : name === "rPr" && isSwitchedOn(strike);

/** Paragraphs as lines, table cells apart by tabs. `holdsWords` tells the elements whose text is read. */
export function flowingText(
  archive: Archive,
  part: string,
  holdsWords: (element: string) => boolean,
  additions?: Additions,
): string {
  const page = { text: "", repeats: 1, columns: 1 };
  /** The page, and the cells that are open on it. */
  const open = [page];
  let unseenDepth = 0;
  const formula = createFormulaReader();
  let raise: Raise | undefined;
  let font = "";
  let isStruck = false;
  let isFormer = false;
  function write(text: string): void {
    if (unseenDepth === 0) open.at(-1)!.text += text;
  }

  archive.walk(part, {
    open(name, attributes) {
      if (formula.isOpen() || name === "oMath") return formula.open(name, attributes);
      if (name === "r" || name === "fld") [raise, font, isStruck] = [undefined, "", false];
      if (name === "rFonts" && !isFormer) font = attributes["w:ascii"] ?? "";
      if (name === "rPrChange") isFormer = true;
      if (!isFormer && /^(vertAlign|rPr)$/.test(name)) raise = raiseOf(name, attributes) ?? raise;
      if (!isFormer && isStrike(name, attributes)) isStruck = true;
      // Of several columns, which Word tells no more than once.
      if (name === "gridSpan") open.at(-1)!.columns = Number(attributes["w:val"]);
      if (unseen.has(name)) unseenDepth++;
      else if (cells.has(name)) {
        open.push({ text: "", repeats: Number(attributes["table:number-columns-repeated"]), columns: 1 });
      } else write(marks.get(name) ?? "");
      if (additions) write(additions.open(name, attributes));
    },
    close(name) {
      if (formula.isOpen()) {
        const whole = formula.close();
        if (whole) write(`${open.at(-1)!.text.endsWith("$") ? " " : ""}$${whole}$`);
        return;
      }
      if (name === "rPrChange") isFormer = false;
      if (additions) write(additions.close(name));
      if (unseen.has(name)) unseenDepth--;
      else if (paragraphs.has(name) || rows.has(name)) write("\n");
      else if (cells.has(name)) {
        const { text, repeats, columns } = open.pop()!;
        write(`${text.trim().replace(/\s+/g, " ")}\t`.repeat(repeats > 1 ? Math.min(repeats, MAX_REPEATS) : 1));
        write("\t".repeat(Math.min(columns - 1, MAX_REPEATS)));
      }
    },
    text(text, parent) {
      if (formula.isOpen()) return formula.text(text);
      additions?.text?.(text, parent);
      if (!holdsWords(parent)) return;
      const [begins, ends] = raise ? raiseMarks[raise] : ["", ""];
      // The old symbol fonts have their characters where no others are.
      const words = text.replace(/[\uf020-\uf0ff]/g, (sign) => symbolText(font, sign.charCodeAt(0).toString(16)));
      const [strikes, leaves] = isStruck ? changeMarks.struck! : ["", ""];
      write(strikes + begins + words + ends + leaves);
    },
  });
  const lines = withChanges(withRaisedText(page.text))
    .split("\n")
    .map((line) => line.trimEnd());
  return lines.join("\n").trimEnd();
}
