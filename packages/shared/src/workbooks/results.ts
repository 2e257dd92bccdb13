/**
 * Programs that write workbooks leave it to Excel to calculate, and so do agents. Until somebody has opened and saved
 * them there, their formulas have no results, or the ones from before the change.
 */
import {
  cellAt,
  createCalculator,
  cellNumber,
  type Calculator,
  type CellFormula,
  type Sheet,
} from "./formulas/calculator";
import { areaOf, columnOf, movedFormula, type Area } from "./formulas/parse";
import { fault, type Value } from "./formulas/values";
import { attribute, cells, decoded, plainText } from "./xml";

/** Empty for one that is not there. */
type ReadPart = (name: string) => string;

const BOOK = "xl/workbook.xml";

export interface Answer {
  /** Undefined where the exact one is not known: then the formula is shown. */
  result: Value | undefined;
  formula: string;
}

interface WrittenSheet extends Sheet {
  name: string;
  part: string;
  /** Results in the file that are to be calculated anew. */
  stored: Map<number, Value>;
}

/**
 * Excel notes in which order it has calculated, and asks for it where it has not. Other programs and the libraries that
 * agents use leave old results behind what they have changed, or a 0 everywhere.
 */
export const isCalculated = (readPart: ReadPart): boolean =>
  !/<calcPr [^>]*fullCalcOnLoad="(1|true)"/.test(readPart(BOOK)) &&
  (readPart("xl/calcChain.xml") !== "" || readPart("docProps/app.xml").includes("LibreOffice"));

/** The answers that a workbook lacks, by the part of their sheet and by `cellNumber` their cell. Undefined when it has all. */
export function missingAnswers(readPart: ReadPart): Map<string, Map<number, Answer>> | undefined {
  const book = readPart(BOOK);
  const isForLater = !isCalculated(readPart);
  const isMissing = isForLater ? /<f[ >]/ : /<\/f>\s*(<v\s*\/>|<v><\/v>|<\/c>)/;
  const parts = sheetParts(book, readPart("xl/_rels/workbook.xml.rels"));
  if (!parts.some(({ part }) => isMissing.test(readPart(part)))) return undefined;

  const strings = Array.from(readPart("xl/sharedStrings.xml").matchAll(/<si>(.*?)<\/si>/gs), ([, text]) =>
    plainText(text!),
  );
  const sheets = parts.map(({ name, part }) => ({ name, part, ...readSheet(readPart(part), strings, isForLater) }));
  const calculator = createCalculator(new Map(sheets.map((sheet) => [sheet.name, sheet])), namesIn(book, parts));
  const answers = new Map(sheets.map((sheet) => [sheet.part, answersOf(sheet, calculator)]));
  keepStored(sheets, answers, calculator);
  return answers;
}

function answersOf(sheet: WrittenSheet, { valueAt }: Calculator): Map<number, Answer> {
  const answers = new Map<number, Answer>();
  for (const [place, { source }] of sheet.formulas) {
    let result: Value | undefined;
    try {
      result = valueAt({ sheet: sheet.name, ...cellAt(place) });
    } catch {
      // The cell shows its formula.
    }
    answers.set(place, { result, formula: source });
  }
  return answers;
}

/**
 * Of what cannot be calculated here the stored results are taken, if the others are borne out: one that is no longer true
 * makes all of them doubtful.
 */
function keepStored(
  sheets: readonly WrittenSheet[],
  answers: ReadonlyMap<string, Map<number, Answer>>,
  { isPassing }: Calculator,
): void {
  let isBorneOut = false;
  for (const { name, part, stored } of sheets) {
    for (const [place, { result }] of answers.get(part)!) {
      const before = stored.get(place);
      if (result === undefined || before === undefined || isPassing({ sheet: name, ...cellAt(place) })) continue;
      if (!isSame(result, before)) return;
      isBorneOut ||= before !== 0 && before !== "";
    }
  }
  for (const { part, stored } of sheets) {
    for (const [place, answer] of answers.get(part)!) {
      if (isBorneOut || stored.get(place) !== 0) answer.result ??= stored.get(place);
    }
  }
}

function isSame(result: Value, stored: Value): boolean {
  if (typeof result !== "number" || typeof stored !== "number") return result === stored;
  return Math.abs(result - stored) <= Math.abs(result) * 1e-9;
}

function sheetParts(book: string, relations: string) {
  const targets = new Map(
    (relations.match(/<Relationship [^>]*>/g) ?? []).map((tag) => [attribute(tag, "Id"), attribute(tag, "Target")]),
  );
  return (book.match(/<sheet [^>]*>/g) ?? []).map((tag) => {
    const target = targets.get(attribute(tag, "r:id")) ?? "";
    return { name: attribute(tag, "name"), part: target.startsWith("/") ? target.slice(1) : `xl/${target}` };
  });
}

/** What people have named. A name may hold for one sheet alone. */
function namesIn(book: string, sheets: readonly { name: string }[]): Map<string, string> {
  return new Map(
    Array.from(book.matchAll(/<definedName ([^>]*)>([^<]*)</g), ([, attributes, source]) => {
      const sheet = sheets[Number(attribute(` ${attributes}`, "localSheetId") || Number.NaN)];
      const name = attribute(` ${attributes}`, "name").toLowerCase();
      return [sheet ? `${sheet.name}!${name}` : name, decoded(source!)];
    }),
  );
}

function readSheet(xml: string, strings: readonly string[], isForLater: boolean) {
  const sheet = {
    values: new Map<number, Value>(),
    formulas: new Map<number, CellFormula>(),
    stored: new Map<number, Value>(),
    totals: new Set<number>(),
    hiddenRows: new Set<number>(),
    isFiltered: xml.includes("<autoFilter"),
    rows: 0,
    columns: 0,
  };
  const shared = new Map<string, { source: string; row: number; column: number }>();
  const lists: CellFormula[] = [];
  for (const [tag] of xml.matchAll(/<row [^>]*\shidden="(?:1|true)"[^>]*>/g)) {
    sheet.hiddenRows.add(Number(attribute(tag, "r")));
  }
  for (const [, letters = "", number, attributes = "", content = ""] of xml.matchAll(cells)) {
    const [row, column] = [Number(number), columnOf(letters)];
    const place = cellNumber(row, column);
    sheet.rows = Math.max(sheet.rows, row);
    sheet.columns = Math.max(sheet.columns, column);

    const value = valueOf(/ t="(\w+)"/.exec(attributes)?.[1] ?? "n", content, strings);
    const [tag, written = ""] = /<f(?: [^>]*)?>([^<]*)/.exec(content) ?? [];
    let formula: CellFormula | undefined = written ? { source: decoded(written) } : undefined;
    if (tag && / t="shared"/.test(tag)) {
      const id = attribute(tag, "si");
      const first = shared.get(id);
      if (formula) shared.set(id, { ...formula, row, column });
      else if (first) formula = { source: movedFormula(first.source, row - first.row, column - first.column) };
    }
    if (formula && tag && / t="array"/.test(tag)) {
      formula.fills = areaOf(attribute(tag, "ref"));
      lists.push(formula);
    }
    formula ??= lists.find(({ fills }) => fills && isIn(fills, row, column));

    if (formula && /\bSUBTOTAL\(/i.test(formula.source)) sheet.totals.add(place);
    if (formula && (isForLater || value === undefined)) {
      sheet.formulas.set(place, formula);
      if (value !== undefined) sheet.stored.set(place, value);
    } else if (value !== undefined) sheet.values.set(place, value);
  }
  return sheet;
}

const isIn = ({ top, left, bottom, right }: Area, row: number, column: number) =>
  top <= row && row <= bottom && left <= column && column <= right;

/** Undefined for a cell without one. An empty text is a result too. */
function valueOf(type: string, content: string, strings: readonly string[]): Value | undefined {
  if (type === "inlineStr") return plainText(content);
  const text = /<v(?: [^>]*)?>([^<]*)</.exec(content)?.[1] ?? (/<v\s*\/>/.test(content) ? "" : undefined);
  if (text === undefined || (text === "" && type !== "str")) return undefined;
  if (type === "s") return strings[Number(text)] ?? "";
  if (type === "b") return text === "1";
  if (type === "e") return fault(decoded(text));
  return type === "n" ? Number(text) : decoded(text);
}
