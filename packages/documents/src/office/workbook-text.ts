import { columnName } from "@riziro/shared";
import type { Archive, Attributes, XmlVisitor } from "./archive";
import { dateText, exactNumber, isDateFormat, numberWriter } from "./number-formats";

export const WORKBOOK = "xl/workbook.xml";

type Row = readonly (string | undefined)[];

interface SheetFacts {
  part: string;
  isHidden: boolean;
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
  const finish: (() => void)[] = [];
  const writers = findFormats(archive, numberWriter);
  const written = (value: string, style: number) => writers[style]?.(Number(value)) ?? exactNumber(value);
  const visit: SheetVisitor = (name, { part, isHidden }) => {
    const lines: string[] = [];
    let width = 0;
    finish.push(() => {
      if (lines.length === 0) return;
      const hidden = hiddenColumns(archive, part);
      const letters = Array.from({ length: width }, (_, column) => marked(columnName(column), hidden(column + 1)));
      const heading = `# ${marked(name, isHidden)}`;
      sheets.push([heading, ["", ...letters].join("\t"), ...lines, ...notesOf(archive, part)].join("\n"));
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
  return (column) => ranges.some(({ min, max }) => min <= column && column <= max);
}

/** Remarks on cells. */
function notesOf(archive: Archive, sheet: string): string[] {
  const notes: { place: string; text: string }[] = [];
  for (const part of archive.relationsOf(sheet).values()) {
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
  const dateStyles = findFormats(archive, isDateFormat);
  let firstDay: number | undefined;
  let count = 0;
  /** Some write a 0 for every result, and ask whoever opens the workbook to calculate. */
  let isForLater = false;
  archive.walk(WORKBOOK, {
    open: (name, { fullCalcOnLoad = "" }) => name === "calcPr" && (isForLater = isTrue(fullCalcOnLoad)),
  });

  function shown(value: string, formula: string, { t: type = "n", s: style }: Attributes): string {
    // Without a result the formula tells what stands there.
    if (formula && type !== "str" && (!value || (isForLater && value === "0"))) return `=${formula}`;
    if (type === "s") return strings[Number(value)] ?? "";
    if (type === "b") return value === "1" ? "TRUE" : "FALSE";
    if (type !== "n" || !Number.isFinite(Number(value))) return value;
    return (dateStyles[Number(style)] && dateText(Number(value), firstDay)) || written(value, Number(style));
  }

  archive.walk(WORKBOOK, {
    open(name, attributes) {
      if (name === "workbookPr" && isTrue(attributes.date1904)) firstDay = Date.UTC(1904, 0, 1);
      if (name !== "sheet") return;
      count++;
      const part = relations.get(attributes["r:id"] ?? attributes.id);
      const isHidden = /hidden/i.test(attributes.state ?? "");
      const take = part && visit(attributes.name ?? `Sheet ${count}`, { part, isHidden });
      if (take) readRows(archive, part, shown, take);
    },
  });
}

function readRows(
  archive: Archive,
  sheet: string,
  shown: (value: string, formula: string, cell: Attributes) => string,
  take: (row: Row, facts: RowFacts) => void,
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
          facts = { number: Number(attributes.r ?? facts.number + 1), isHidden: isTrue(attributes.hidden) };
        }
        if (name === "c") [cell, value, formula] = [attributes, "", ""];
      },
      text(text, parent) {
        if (parent === "v" || parent === "t") value += text;
        if (parent === "f") formula += text;
      },
      close(name) {
        if (name === "c") {
          const content = value || formula ? shown(value, formula, cell) : "";
          if (content) row[columnOf(cell.r) ?? row.length] = content.replace(/\s+/g, " ");
        }
        if (name !== "row" || row.length === 0) return;
        take(row, facts);
        row = [];
      },
    }),
  );
}

/** "C7" lies in column 2. */
function columnOf(reference = ""): number | undefined {
  const letters = /^[A-Z]{1,3}/.exec(reference)?.[0];
  return letters ? [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1 : undefined;
}

function sharedStrings(archive: Archive): string[] {
  const strings: string[] = [];
  archive.walk(
    "xl/sharedStrings.xml",
    withoutGuides({
      open: (name) => name === "si" && strings.push(""),
      text: (text, parent) => parent === "t" && (strings[strings.length - 1] += text),
    }),
  );
  return strings;
}

/** A string may be followed by its pronunciation, in the same elements as its words. */
function withoutGuides(visitor: XmlVisitor): XmlVisitor {
  let isInGuide = false;
  return {
    open: (name, attributes) => (name === "rPh" ? (isInGuide = true) : visitor.open?.(name, attributes)),
    close: (name) => (name === "rPh" ? (isInGuide = false) : visitor.close?.(name)),
    text: (text, parent) => isInGuide || visitor.text?.(text, parent),
  };
}

const DATE_FORMATS = "14 15 16 17 18 19 20 21 22 27 28 29 30 31 32 33 34 35 36 45 47 55 56 57 58";
/** Those that a file does not spell out. */
const BUILT_IN: readonly (readonly [id: string, code: string])[] = [
  ...DATE_FORMATS.split(" ").map((id) => [id, "yyyy-mm-dd"] as const),
  ["9", "0%"],
  ["10", "0.00%"],
  ["46", "[h]:mm:ss"],
];

/** What `read` makes of the format of each style. Only the style tells a date, stored as a number of days, from an amount. */
function findFormats<Format>(archive: Archive, read: (code: string) => Format): (Format | undefined)[] {
  const codes = new Map(BUILT_IN);
  const styles: (Format | undefined)[] = [];
  let isInCellStyles = false;
  archive.walk("xl/styles.xml", {
    open(name, { numFmtId = "", formatCode = "" }) {
      if (name === "numFmt") codes.set(numFmtId, formatCode);
      else if (name === "cellXfs") isInCellStyles = true;
      else if (name === "xf" && isInCellStyles) {
        const code = codes.get(numFmtId);
        styles.push(code === undefined ? undefined : read(code));
      }
    },
    close: (name) => name === "cellXfs" && (isInCellStyles = false),
  });
  return styles;
}
