/*
 * Reads the sheets of a workbook archive, either as one text or row by row for a visitor.
 * `eachSheet` walks the workbook part, asks the visitor about each sheet that has a part, and lets
 * `readRows` assemble the rows if a receiver comes back. Cells mostly hold references, which the
 * shared strings, the cell styles and the computed answers resolve. `workbookText` is such a
 * visitor: it gathers lines while rows arrive and puts headings on them after all sheets are read.
 */
import { columnName } from "@riziro/shared";
import { builtInFormat, columnOf, Fault, missingAnswers, cellNumber, type Answer } from "@riziro/shared/workbooks";
import { changeMarks, isSwitchedOn, withChanges } from "../change-marks";
import { raiseMarks, raiseNamed, withRaisedText } from "../raised-text";
import type { Archive, Attributes, XmlVisitor } from "./archive";
import { formulaNotes } from "./formula-notes";
import { dateText, exactNumber, isDateFormat, numberWriter } from "./number-formats";

export const WORKBOOK = "xl/workbook.xml";

/**
 * Index 0 is column A. A cell whose text came out empty leaves its place undefined, which `join`
 * writes as nothing between two tabs.
 */
type Row = readonly (string | undefined)[];

interface SheetFacts {
  part: string;
  isHidden: boolean;
  /** Results that the file lacks. */
  answers: ReadonlyMap<number, Answer>;
}

interface RowFacts {
  /** Beginning at 1, as it stands before the row. */
  number: number;
  isHidden: boolean;
}

/**
 * Every sheet under its name: the letters of its columns, then a line for each row with its number, and a tab between
 * cells. So a model can tell where a figure stands, and that nobody else sees it.
 */
export function workbookText(archive: Archive): string {
  const sheets: string[] = [];
  // `eachSheet` does not tell when a sheet ends, and the line of letters needs the widest row, so
  // this work waits until all sheets are read.
  const finish: (() => void)[] = [];
  const writers = cellStyles(archive).map(({ format }) => (format === undefined ? undefined : numberWriter(format)));
  // A cell without a style arrives here as NaN, finds no writer and is written by `exactNumber`.
  const written = (value: string, style: number) => writers[style]?.(Number(value)) ?? exactNumber(value);
  const visit: SheetVisitor = (name, { part, isHidden, answers }) => {
    const lines: string[] = [];
    let width = 0;
    finish.push(() => {
      if (lines.length === 0) return;
      const hidden = hiddenColumns(archive, part);
      const letters = Array.from({ length: width }, (_, column) => marked(columnName(column), hidden(column + 1)));
      const heading = `# ${marked(name, isHidden)}`;
      const notes = [...formulaNotes(answers), ...notesOf(archive, part)];
      // The empty first entry stands above the row numbers and keeps letters and cells aligned. A
      // sheet with 5 in B2 alone gives a blank, A and B in the first line, then 2, a blank and 5.
      sheets.push([heading, ["", ...letters].join("\t"), ...lines, ...notes].join("\n"));
    });
    return (row, facts) => {
      width = Math.max(width, row.length);
      lines.push([marked(String(facts.number), facts.isHidden), ...row].join("\t"));
    };
  };
  eachSheet(archive, visit, written);
  for (const one of finish) one();
  return sheets.join("\n\n");
}

const marked = (name: string, isHidden: boolean) => (isHidden ? `${name}（隐藏）` : name);

const isTrue = (value = "") => /^(1|true)$/.test(value);

function hiddenColumns(archive: Archive, sheet: string): (column: number) => boolean {
  const ranges: { min: number; max: number }[] = [];
  archive.walk(sheet, {
    open(name, { hidden, min, max }) {
      if (name === "col" && isTrue(hidden)) ranges.push({ min: Number(min), max: Number(max) });
    },
  });
  // Both ends count, and columns begin at 1: a `col` from 3 to 5 hides C, D and E.
  return (column) => ranges.some(({ min, max }) => min <= column && column <= max);
}

/** Remarks on cells. */
function notesOf(archive: Archive, sheet: string): string[] {
  const notes: { place: string; text: string }[] = [];
  for (const part of archive.relationsOf(sheet).values()) {
    // Accepts "/comments1.xml" as well as "/comment1.xml". A name like "threadedComment1.xml"
    // falls out, since the word has to follow the slash directly.
    if (!/\/comments?\d*\.xml$/.test(part)) continue;
    archive.walk(part, {
      open: (name, { ref = "" }) => name === "comment" && notes.push({ place: ref, text: "" }),
      text: (text, parent) => parent === "t" && notes.length > 0 && (notes.at(-1)!.text += text),
    });
  }
  return notes.map(({ place, text }) => `[批注 ${place}：${text.trim().replace(/\s+/g, " ")}]`);
}

/** Hears of each sheet in its order, and answers who takes its rows: those in which something stands. */
type SheetVisitor = (name: string, sheet: SheetFacts) => ((row: Row, facts: RowFacts) => void) | undefined;

/** Numbers come as they are stored, unless `written` says otherwise. */
export function eachSheet(
  archive: Archive,
  visit: SheetVisitor,
  written = (value: string, _style: number) => value,
): void {
  const relations = archive.relationsOf(WORKBOOK);
  const strings = sharedStrings(archive);
  const styles = cellStyles(archive).map(({ format, isStruck }) => ({
    isDate: format !== undefined && isDateFormat(format),
    isStruck,
  }));
  let firstDay: number | undefined;
  let count = 0;
  const answers = missingAnswers((name) => (archive.has(name) ? archive.readText(name) : ""));

  // A computed answer goes before whatever is stored. Next, a formula without a value is shown
  // itself, except for type "str", whose result may rightly be an empty text. Then the type
  // decides: "s" with value 4 is the fifth shared string, "b" a truth value, and "n", also assumed
  // when no type is given, a number. Other types, and an "n" that is not finite, pass as they are.
  function shown(value: string, formula: string, { t: type = "n", s: style }: Attributes, answer?: Answer): string {
    if (answer) {
      const { result } = answer;
      if (result === undefined) return `=${answer.formula}`;
      if (typeof result === "number") return numberIn(String(result), style);
      return result instanceof Fault
        ? result.message
        : String(result ?? "").replace(/^(true|false)$/, (text) => text.toUpperCase());
    }
    // Without a result the formula tells what stands there.
    if (formula && !value && type !== "str") return `=${formula}`;
    if (type === "s") return strings[Number(value)] ?? "";
    if (type === "b") return value === "1" ? "TRUE" : "FALSE";
    return type === "n" && Number.isFinite(Number(value)) ? numberIn(value, style) : value;
  }
  // Falls back on `written` when the style is no date or `dateText` has no text for the day.
  const numberIn = (value: string, style: string | undefined) =>
    (styles[Number(style)]?.isDate && dateText(Number(value), firstDay)) || written(value, Number(style));

  /** A text of which only a part is crossed out says so itself. */
  function withStrikes(text: string, style: string | undefined): string {
    const [begins, ends] = changeMarks.struck!;
    // Shared strings bring marks for their struck runs; wrapping such a text again would nest the
    // marks.
    const isWhole = text && styles[Number(style)]?.isStruck && !text.includes(begins);
    return withChanges(isWhole ? begins + text + ends : text);
  }

  archive.walk(WORKBOOK, {
    open(name, attributes) {
      // `workbookPr` comes before the sheets, and rows are read within this same walk, so the
      // first day is settled before a date needs it.
      if (name === "workbookPr" && isTrue(attributes.date1904)) firstDay = Date.UTC(1904, 0, 1);
      if (name !== "sheet") return;
      // Sheets without a part are counted too, so that a substitute name such as "Sheet 3" tells
      // the true position.
      count++;
      const part = relations.get(attributes["r:id"] ?? attributes.id);
      // Also matches the state "veryHidden".
      const isHidden = /hidden/i.test(attributes.state ?? "");
      if (!part) return;
      const ofSheet = answers?.get(part) ?? new Map<number, Answer>();
      const take = visit(attributes.name ?? `Sheet ${count}`, { part, isHidden, answers: ofSheet });
      if (!take) return;
      readRows(archive, part, take, (value, formula, cell) =>
        withStrikes(shown(value, formula, cell, ofSheet.get(placeIn(cell.r))), cell.s),
      );
    },
  });
}

function readRows(
  archive: Archive,
  sheet: string,
  take: (row: Row, facts: RowFacts) => void,
  shown: (value: string, formula: string, cell: Attributes) => string,
): void {
  let row: string[] = [];
  let facts: RowFacts = { number: 0, isHidden: false };
  let cell: Attributes = {};
  let value = "";
  let formula = "";
  archive.walk(
    sheet,
    withoutGuides({
      open(name, attributes) {
        if (name === "row") {
          // A row without a number follows the one before it: after row 7 comes 8. Empty rows move
          // the count as well, although they are not handed on.
          facts = { number: Number(attributes.r ?? facts.number + 1), isHidden: isTrue(attributes.hidden) };
        }
        // Values must not leak from one cell to the next, since a cell may have neither value nor
        // formula.
        if (name === "c") [cell, value, formula] = [attributes, "", ""];
      },
      text(text, parent) {
        if (parent === "v" || parent === "t") value += text;
        if (parent === "f") formula += text;
      },
      close(name) {
        if (name === "c") {
          const content = shown(value, formula, cell);
          const letters = /^[A-Z]+/.exec(cell.r ?? "")?.[0];
          // The reference decides the place, because empty cells may be left out: C5 goes to index
          // 2. Blanks are folded, as a tab or line break inside a cell would look like a new cell
          // or row.
          if (content) row[letters ? columnOf(letters) - 1 : row.length] = content.replace(/\s+/g, " ");
        }
        if (name !== "row" || row.length === 0) return;
        take(row, facts);
        // A new array rather than an emptied one, so that a receiver may keep the row it was
        // given.
        row = [];
      },
    }),
  );
}

/**
 * Gives the key under which the answers of a sheet are stored: B3 becomes the cell number of row
 * 3, column 2.
 */
function placeIn(reference = ""): number {
  const [, letters = "", row] = /^([A-Z]+)(\d+)$/.exec(reference) ?? [];
  return cellNumber(Number(row), columnOf(letters));
}

function sharedStrings(archive: Archive): string[] {
  const strings: string[] = [];
  let marks: readonly [string, string] = ["", ""];
  let isStruck = false;
  archive.walk(
    "xl/sharedStrings.xml",
    withoutGuides({
      open(name, { val }) {
        // Cells refer to strings by position, so an entry is added even if no text follows;
        // otherwise later ones would shift.
        if (name === "si") strings.push("");
        if (name === "si" || name === "r") [marks, isStruck] = [["", ""], false];
        if (name === "strike") isStruck = isSwitchedOn(val);
        const raise = name === "vertAlign" ? raiseNamed(val) : undefined;
        if (raise) marks = raiseMarks[raise];
      },
      text(text, parent) {
        if (parent !== "t") return;
        const [begins, ends] = isStruck ? changeMarks.struck! : ["", ""];
        strings[strings.length - 1] += begins + marks[0] + text + marks[1] + ends;
      },
    }),
  );
  return strings.map(withRaisedText);
}

/** A string may be followed by its pronunciation, in the same elements as its words. */
function withoutGuides(visitor: XmlVisitor): XmlVisitor {
  // Holds back the text alone; elements inside the guide still reach the visitor.
  let isInGuide = false;
  return {
    open: (name, attributes) => (name === "rPh" ? (isInGuide = true) : visitor.open?.(name, attributes)),
    close: (name) => (name === "rPh" ? (isInGuide = false) : visitor.close?.(name)),
    text: (text, parent) => isInGuide || visitor.text?.(text, parent),
  };
}

interface CellStyle {
  /** Only this tells a date, stored as a number of days, from an amount. */
  format: string | undefined;
  isStruck: boolean;
}

function cellStyles(archive: Archive): CellStyle[] {
  const codes = new Map<string, string>();
  const struckFonts: boolean[] = [];
  const styles: CellStyle[] = [];
  // Tells which list is open. `font` and `xf` also occur in other lists of this part, and counting
  // those would shift the positions by which cells find their style and styles their font.
  let list = "";
  archive.walk("xl/styles.xml", {
    open(name, { numFmtId = "", formatCode = "", fontId, val }) {
      if (name === "numFmt") codes.set(numFmtId, formatCode);
      else if (name === "fonts" || name === "cellXfs") list = name;
      else if (name === "font" && list === "fonts") struckFonts.push(false);
      else if (name === "strike" && list === "fonts") struckFonts[struckFonts.length - 1] = isSwitchedOn(val);
      else if (name === "xf" && list === "cellXfs") {
        // Formats and fonts stand before `cellXfs` in the part, so both can be looked up here. A
        // code defined by the workbook goes before a built-in one.
        const format = codes.get(numFmtId) ?? builtInFormat(Number(numFmtId));
        styles.push({ format, isStruck: struckFonts[Number(fontId)] ?? false });
      }
    },
    close: (name) => name === list && (list = ""),
  });
  return styles;
}
