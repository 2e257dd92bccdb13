/** The older Word format (97 to 2003), which WPS writes too: its text lies in pieces, and what it looks like beside them. */
import { CFB } from "@e965/xlsx";
import { ClosedDocumentError } from "../office/archive";
import { FORMULA_PICTURE, isFormulaProgram } from "../formula-picture";
import { fieldText } from "../office/equation-field";
import { escaped, findPicture } from "./markup";
import { createNumbering } from "./word-lists";
import { properties, type Property } from "./word-properties";
import { readStyles } from "./word-styles";

interface Stretch {
  /** Places in the file. */
  from: number;
  /**
   * The first place that no longer belongs to it.
   */
  to: number;
  style: number;
  properties: readonly Property[];
}

interface Paragraph {
  html: string;
  heading: number;
  align: string | undefined;
}

const alignments = [undefined, "center", "right", "justify"];
const SMALLEST_PICTURE = 200;
/**
 * These six are places in the head of the file, where an offset and a length stand side by side.
 */
const STYLES = 0x00a2;
const PIECES = 0x01a2;
const LISTS = 0x02e2;
const LIST_USES = 0x02ea;
const CHARACTER_PAGES = 0x00fa;
const PARAGRAPH_PAGES = 0x0102;

/**
 * Walks through the text sign by sign. The place of each sign in the file, not its position in the
 * text, is what finds its look and its paragraph, so both must move together.
 */
export function wordBinaryMarkup(bytes: Uint8Array): string {
  const container = CFB.read(bytes, { type: "buffer" });
  const stream = (name: string) => Buffer.from(CFB.find(container, name)?.content ?? []);
  const file = stream("WordDocument");
  const flags = file.readUInt16LE(10);
  if (flags & 0x100) throw new ClosedDocumentError("这个文档有密码保护，请去掉密码后重试");
  // A file can hold two table streams; this bit says which one its offsets refer to.
  const tables = stream(flags & 0x200 ? "1Table" : "0Table");
  const data = stream("Data");
  const part = (place: number) => {
    const from = file.readUInt32LE(place);
    return tables.subarray(from, from + file.readUInt32LE(place + 4));
  };

  const lookOf = finder(stretches(file, part(CHARACTER_PAGES), false));
  const paragraphOf = finder(stretches(file, part(PARAGRAPH_PAGES), true));
  const styleOf = readStyles(part(STYLES));
  // An empty list table is passed on as place 0.
  const listPlace = (place: number) => (file.readUInt32LE(place + 4) > 0 ? file.readUInt32LE(place) : 0);
  const numberOf = createNumbering(tables, listPlace(LISTS), listPlace(LIST_USES));
  const page = createPage();
  let html = "";
  let run = { look: undefined as Stretch | undefined, text: "" };
  /** The paragraph in which the reading stands. */
  let paragraph = { style: styleOf(0), number: 0, own: [] as readonly Property[] };
  function beginParagraph(place: number): void {
    const found = paragraphOf(place);
    const style = styleOf(found?.style ?? 0);
    // The style comes first and the paragraph's own properties after it, because readers take the
    // last match.
    paragraph = { style, number: found?.style ?? 0, own: [...style.paragraph, ...(found?.properties ?? [])] };
  }
  /** Of a field only the result is seen. Undefined once that has begun, and until then what the field is to do. */
  const fields: (string | undefined)[] = [];
  let isFormula = false;

  function endRun(): void {
    // The same order for characters: the paragraph style first, the direct look over it.
    if (run.text) html += styled(run.text, [...paragraph.style.text, ...(run.look?.properties ?? [])]);
    run = { look: run.look, text: "" };
  }

  let isAtBeginning = true;
  // Caps how many characters are taken from the pieces; once it is used up, further pieces give
  // empty text.
  let left = file.readUInt32LE(0x4c);
  for (const { at, length, isWide } of pieces(part(PIECES))) {
    const count = Math.min(length, left);
    left -= count;
    const text = isWide
      ? file.toString("utf16le", at, at + count * 2)
      : new TextDecoder("windows-1252").decode(file.subarray(at, at + count));
    for (let index = 0; index < text.length; index++) {
      // Both decodings give one sign per unit, so the index leads straight back to the bytes.
      const place = at + index * (isWide ? 2 : 1);
      const sign = text[index]!;
      // A paragraph is looked up at its first sign, since only that sign's place tells which one
      // it is.
      if (isAtBeginning) beginParagraph(place);
      isAtBeginning = false;
      const look = lookOf(place);
      // Comparing objects is enough, as the finder returns the same stretch for all places in it.
      // The run must end before its look is replaced.
      if (look !== run.look) {
        endRun();
        run.look = look;
      }
      // Fields can lie in each other, so they form a stack: 0x13 opens one, 0x14 begins its result
      // and 0x15 closes it. Of "PAGE", 0x14, "3" only the 3 reaches the text.
      if (sign === "\x13") fields.push("");
      else if (sign === "\x14") {
        // The instruction has to be read before the next line gives it up.
        isFormula = isFormulaProgram(/^\s*EMBED\s+(\S+)/i.exec(fields.at(-1) ?? "")?.[1]);
        fields[fields.length - 1] = undefined;
      } else if (sign === "\x15") {
        const field = fields.pop();
        isFormula = false;
        // A field closed without a result still has its instruction, from which fieldText may make
        // something to show, unless a field around it is still in its own instruction.
        if (!fields.some((one) => one !== undefined)) run.text += fieldText(field ?? "") ?? "";
      } else if (fields.some((one) => one !== undefined)) fields[fields.length - 1] += sign;
      else if (sign === "\r" || sign === "\x07" || sign === "\f") {
        endRun();
        // Only paragraphs with content ask for a number.
        const number = html ? numberOf(paragraph.own) : "";
        page.add(number ? `${escaped(number)} ${html}` : html, sign === "\x07", paragraph.number, paragraph.own);
        html = "";
        isAtBeginning = true;
      } else if (sign === "\x01") {
        // The text before the picture has to be written out first, or it would land behind it.
        endRun();
        html += picture(data, look?.properties ?? [], isFormula);
      } else if (sign === "\v") run.text += "\n";
      else if (sign === "\x1e") run.text += "-";
      else if (sign === "\t" || sign >= " ") run.text += sign;
    }
  }
  // The text may stop without a closing mark; what is left becomes a last plain paragraph.
  endRun();
  if (html) page.add(html, false, 0, []);
  return page.end();
}

/** Builds paragraphs and tables from the marks that end them. */
function createPage() {
  // Paragraphs gather in cell, finished cells in cells and finished rows in rows, until something
  // outside the table empties all three into page.
  let page = "";
  let rows: { cells: { html: string; from: number; to: number }[] }[] = [];
  let cells: string[] = [];
  let cell: Paragraph[] = [];

  function endTable(): void {
    // Cells whose row was never ended are still shown, only without a table around them.
    if (cells.length > 0 || cell.length > 0) page += cell.map(paragraphMarkup).join("") + cells.join("");
    [cells, cell] = [[], []];
    if (rows.length === 0) return;
    // Cells of different rows meet at common edges: what lies between two neighbouring edges is one column.
    const edges = [...new Set(rows.flatMap((row) => row.cells.flatMap(({ from, to }) => [from, to])))].sort(
      (a, b) => a - b,
    );
    // With one row of cells 0 to 1000 and 1000 to 3000, and one of a single cell 0 to 3000, the
    // edges are 0, 1000 and 3000, and the single cell spans two columns.
    const column = (edge: number) => edges.indexOf(edge);
    const body = rows.map((row) => {
      const content = row.cells.map(({ html, from, to }) => {
        const span = column(to) - column(from);
        return `<td${span > 1 ? ` colspan="${span}"` : ""}>${html}</td>`;
      });
      return `<tr>${content.join("")}</tr>`;
    });
    page += `<table>${body.join("")}</table>`;
    rows = [];
  }

  return {
    add(html: string, isCellMark: boolean, style: number, known: readonly Property[]): void {
      const value = (code: number) => known.findLast((property) => property.code === code)?.value;
      const isInTable = value(0x2416) === 1 || isCellMark;
      // Styles 1 to 9 are headings, but HTML ends at h6, so style 8 also becomes h6.
      const paragraph = {
        html,
        heading: style >= 1 && style <= 9 ? Math.min(style, 6) : 0,
        align: alignments[value(0x2461) ?? value(0x2403) ?? 0],
      };
      if (!isInTable) {
        endTable();
        page += paragraphMarkup(paragraph);
      } else if (isCellMark && value(0x2417) === 1) {
        // This mark ends the row and adds no cell. A row of three cells needs four edges; missing
        // ones are replaced by steps of 1000.
        const edges = known.find(({ code }) => code === 0xd608)?.edges ?? [];
        rows.push({
          cells: cells.map((content, index) => ({
            html: content,
            from: edges[index] ?? index * 1000,
            to: edges[index + 1] ?? (index + 1) * 1000,
          })),
        });
        [cells, cell] = [[], []];
      } else {
        // A cell can have several paragraphs, so it is closed only by its mark.
        cell.push(paragraph);
        if (!isCellMark) return;
        cells.push(cell.map(paragraphMarkup).join(""));
        cell = [];
      }
    },
    end(): string {
      endTable();
      return page;
    },
  };
}

function paragraphMarkup({ html, heading, align }: Paragraph): string {
  const name = heading ? `h${heading}` : "p";
  return `<${name}${align ? ` style="text-align:${align}"` : ""}>${html || "<br>"}</${name}>`;
}

function styled(text: string, known: readonly Property[]): string {
  const value = (code: number) => known.findLast((property) => property.code === code)?.value;
  if (value(0x083c) === 1) return "";
  // Sizes are in half points: 24 gives 12pt.
  const size = value(0x4a43);
  // Red lies in the lowest byte, so 0x0000FF gives rgb(255,0,0).
  const colour = value(0x6870);
  const styles = [
    size !== undefined && `font-size:${size / 2}pt`,
    // Black would be unreadable in the dark, and is what text has anyway.
    colour !== undefined &&
      colour < 0x1000000 &&
      colour > 0 &&
      `color:rgb(${colour & 255},${(colour >> 8) & 255},${(colour >> 16) & 255})`,
  ].filter(Boolean);
  let html = escaped(text).replaceAll("\n", "<br>");
  if (value(0x0835) === 1) html = `<b>${html}</b>`;
  if (value(0x0836) === 1) html = `<i>${html}</i>`;
  if (value(0x0837) === 1 || value(0x2a53) === 1) html = `<s>${html}</s>`;
  if (value(0x2a3e)) html = `<u>${html}</u>`;
  const raise = [undefined, "sup", "sub"][value(0x2a48) ?? 0];
  if (raise) html = `<${raise}>${html}</${raise}>`;
  if (styles.length > 0) html = `<span style="${styles.join(";")}">${html}</span>`;
  // What somebody proposes is not agreed yet.
  if (value(0x0800) === 1) html = `<del>${html}</del>`;
  return value(0x0801) === 1 ? `<ins>${html}</ins>` : html;
}

function picture(data: Buffer, known: readonly Property[], isFormula: boolean): string {
  const at = known.findLast(({ code }) => code === 0x6a03)?.value;
  // The head must lie wholly in the stream before its size, width and scale are read.
  if (at === undefined || at + 68 > data.length) return "";
  const size = data.readUInt32LE(at);
  // Fields of a form are frames without a picture.
  if (size < SMALLEST_PICTURE) return "";
  const address = findPicture(data.subarray(at, at + size));
  if (!address) return isFormula ? FORMULA_PICTURE : "［图片］";
  // Twentieths of a point, and a scale in thousandths.
  const width = (data.readUInt16LE(at + 28) * data.readUInt16LE(at + 32)) / 1000 / 20;
  // A width of 14400 at a scale of 500 gives 360pt; without a width the picture keeps its own
  // size.
  return `<img alt="${isFormula ? FORMULA_PICTURE : ""}" src="${address}"${width > 0 ? ` style="width:${width.toFixed(1)}pt"` : ""}>`;
}

function* pieces(table: Buffer): Generator<{ at: number; length: number; isWide: boolean }> {
  let place = 0;
  // Blocks that begin with 1 stand before the piece table and are stepped over by their length.
  while (table[place] === 1) place += 3 + table.readUInt16LE(place + 1);
  // With n pieces there are n + 1 positions of four bytes and n entries of eight, so 28 bytes mean
  // two pieces.
  const count = (table.readUInt32LE(place + 1) - 4) / 12;
  const positions = place + 5;
  for (let index = 0; index < count; index++) {
    const length = table.readUInt32LE(positions + (index + 1) * 4) - table.readUInt32LE(positions + index * 4);
    const address = table.readUInt32LE(positions + (count + 1) * 4 + index * 8 + 2);
    // When this bit is set, signs take one byte and the address is doubled: 0x40001000 means place
    // 0x800.
    const isWide = (address & 0x40000000) === 0;
    yield { at: isWide ? address : (address & 0x3fffffff) / 2, length, isWide };
  }
}

/** Pages of 512 bytes hold the properties; their last byte says how many stretches each has. */
function stretches(file: Buffer, index: Buffer, isParagraphs: boolean): Stretch[] {
  const found: Stretch[] = [];
  // As with the pieces, one more position than pages, but each page number takes only four bytes.
  const pages = (index.length - 4) / 8;
  for (let number = 0; number < pages; number++) {
    const start = index.readUInt32LE((pages + 1) * 4 + number * 4) * 512;
    const page = file.subarray(start, start + 512);
    const count = page[511] ?? 0;
    for (let entry = 0; entry < count; entry++) {
      const [from, to] = [page.readUInt32LE(entry * 4), page.readUInt32LE(entry * 4 + 4)];
      // Behind the count + 1 places stands one entry per stretch, whose first byte is an offset in
      // steps of two. Zero means no properties.
      let place = page[(count + 1) * 4 + entry * (isParagraphs ? 13 : 1)]! * 2;
      let length = place === 0 ? 0 : page[place++]!;
      let style = 0;
      if (isParagraphs && place > 0) {
        // A length byte of 5 means nine bytes; a 0 followed by 5 means ten. Two of them are the
        // style number, which leaves seven or eight for the properties.
        length = length === 0 ? page[place++]! * 2 : length * 2 - 1;
        style = page.readUInt16LE(place);
        place += 2;
        length -= 2;
      }
      found.push({ from, to, style, properties: length > 0 ? properties(page.subarray(place, place + length)) : [] });
    }
  }
  // The finder tries the next stretch before it searches, which helps only when they are in order.
  return found.sort((a, b) => a.from - b.from);
}

/** Texts are read forwards, so the next one is mostly the same or the one after it. */
function finder(sorted: readonly Stretch[]): (place: number) => Stretch | undefined {
  let last = 0;
  return (place) => {
    const holds = (index: number) => sorted[index] && place >= sorted[index].from && place < sorted[index].to;
    // A place in no stretch sets last to -1 and gives undefined; the next call then starts again
    // at the first stretch and searches from there.
    if (!holds(last)) last = holds(last + 1) ? last + 1 : sorted.findIndex((_, index) => holds(index));
    return sorted[last];
  };
}
