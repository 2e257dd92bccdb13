/**
 * Programs that write workbooks leave it to Excel to calculate, and so do agents. Until somebody has opened and saved
 * them there, their formulas have no results, and a preview would show empty cells.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { createCalculator, errorOf, placeOf, type Sheet, type Value } from "./calculate";

const mostUnpacked = 128 * 1024 * 1024;
export const cells = /<c r="([A-Z]+)(\d+)"([^>]*?)(?:\/>|>(.*?)<\/c>)/gs;

/** The workbook with all results, or undefined when none is missing. What cannot be calculated shows its formula. */
export function fillResults(workbook: Uint8Array): Uint8Array<ArrayBuffer> | undefined {
  let size = 0;
  const parts = unzipSync(workbook, { filter: ({ originalSize }) => (size += originalSize) <= mostUnpacked });
  if (size > mostUnpacked) return undefined;
  const readPart = (name: string) => (parts[name] ? strFromU8(parts[name]) : "");
  const book = readPart("xl/workbook.xml");
  const relations = readPart("xl/_rels/workbook.xml.rels").match(/<Relationship [^>]*>/g) ?? [];
  const written = (book.match(/<sheet [^>]*>/g) ?? []).map((tag) => {
    const id = attribute(tag, "r:id");
    const target = attribute(relations.find((relation) => attribute(relation, "Id") === id) ?? "", "Target");
    const part = target.startsWith("/") ? target.slice(1) : `xl/${target}`;
    return { name: attribute(tag, "name"), part, xml: readPart(part) };
  });

  // Some write a 0 for every result, and ask whoever opens the workbook to calculate.
  const isForLater = /<calcPr [^>]*fullCalcOnLoad="(1|true)"/.test(book);
  const missing = isForLater ? /<f[ >]/ : /<\/f>\s*(<v\s*\/>|<v><\/v>|<\/c>)/;
  if (!written.some(({ xml }) => missing.test(xml))) return undefined;

  const strings = [...readPart("xl/sharedStrings.xml").matchAll(/<si>(.*?)<\/si>/gs)].map(([, text]) =>
    plainText(text!),
  );
  const sheets = new Map(written.map(({ name, xml }) => [name, readSheet(xml, strings, isForLater)]));
  const valueAt = createCalculator(sheets);
  for (const { name, part, xml } of written) {
    const { formulas } = sheets.get(name)!;
    const filled = xml.replaceAll(cells, (cell, letters: string, number: string, attributes: string, content = "") => {
      const [row, col] = [Number(number), columnOf(letters)];
      const formula = formulas.get(placeOf(row, col));
      if (formula === undefined) return cell;
      const start = `<c r="${letters}${number}"${attributes.replace(/ t="[^"]*"/, "")}`;
      const [before = ""] = content.split(/<v[ />]/);
      try {
        return `${start}${resultXml(valueAt({ sheet: name, row, col }), before)}`;
      } catch {
        const stored = /([^<>]+)<\/v>/.exec(content)?.[1];
        // Where something is stored and still to be calculated, a 0 is no result.
        return stored && stored !== "0" ? cell : `${start}${resultXml(`=${formula}`, before)}`;
      }
    });
    parts[part] = strToU8(filled);
  }
  return zipSync(parts, { level: 0 });
}

function readSheet(xml: string, strings: readonly string[], isForLater: boolean): Sheet {
  const sheet: Sheet = { values: new Map(), formulas: new Map(), rows: 0, columns: 0 };
  for (const [, letters = "", number, attributes = "", content = ""] of xml.matchAll(cells)) {
    const [row, column] = [Number(number), columnOf(letters)];
    sheet.rows = Math.max(sheet.rows, row);
    sheet.columns = Math.max(sheet.columns, column);
    const type = / t="(\w+)"/.exec(attributes)?.[1] ?? "n";
    const stored = /<v(?: [^>]*)?>([^<]+)</.exec(content)?.[1];
    const formula = /<f(?: [^>]*)?>([^<]+)</.exec(content)?.[1];
    const place = placeOf(row, column);
    if (formula && (isForLater || (stored === undefined && type !== "str")))
      sheet.formulas.set(place, decoded(formula));
    else if (type === "inlineStr") sheet.values.set(place, plainText(content));
    else if (stored !== undefined) sheet.values.set(place, valueOf(type, decoded(stored), strings));
  }
  return sheet;
}

function valueOf(type: string, stored: string, strings: readonly string[]): Value {
  if (type === "s") return strings[Number(stored)] ?? "";
  if (type === "b") return stored === "1";
  if (type === "e") return errorOf(stored);
  return type === "n" ? Number(stored) : stored;
}

/** The end of a cell, from its type on. */
function resultXml(value: Value, before: string): string {
  const [type, text] =
    typeof value === "number"
      ? ["n", value]
      : typeof value === "boolean"
        ? ["b", Number(value)]
        : value instanceof Error
          ? ["e", value.name]
          : ["str", value ?? ""];
  return ` t="${type}">${before}<v>${encoded(String(text))}</v></c>`;
}

const columnOf = (letters: string) => [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);

export const attribute = (tag: string, name: string) =>
  decoded(new RegExp(`\\b${name}="([^"]*)"`).exec(tag)?.[1] ?? "");

const plainText = (xml: string) =>
  [...xml.replaceAll(/<rPh .*?<\/rPh>/gs, "").matchAll(/<t(?: [^>]*)?>([^<]*)</g)]
    .map(([, text]) => decoded(text!))
    .join("");

const entities: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };
const decoded = (text: string) =>
  text.replaceAll(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (all, hex, decimal, name) =>
    hex || decimal ? String.fromCodePoint(hex ? parseInt(hex, 16) : Number(decimal)) : (entities[name] ?? all),
  );
export const encoded = (text: string) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
