/** Many programs write a document as a web page, and give it the name of an old Word or Excel file. */
import { tableGrid } from "@riziro/shared/table-grid";
import { decodePlainText, encodingOfText } from "@riziro/shared/text-encoding";
import type { DefaultTreeAdapterTypes as Tree } from "parse5";
import { changeMarks, withChanges } from "./change-marks";
import { FORMULA_PICTURE } from "./formula-picture";
import { raisedText } from "./raised-text";
import { readLetter } from "./preview/mail";

/** The page that such a file holds. Undefined when it holds something else. */
export async function pageIn(bytes: Buffer): Promise<string | undefined> {
  // Bytes for which no encoding is found are given up before anything is decoded.
  if (encodingOfText(bytes) === undefined) return undefined;
  // Both tests below look at the very first character, so blanks and a byte order mark before it
  // have to go first.
  const text = decodePlainText(bytes).trimStart();
  // With its pictures in the same file a page has the form of a letter.
  if (/^(?:mime-version|content-type|date|from|subject|message-id):/i.test(text)) return (await readLetter(bytes)).html;
  // A workbook saved as XML begins with "<" too, so its root is looked for in the first 400
  // characters, with or without a prefix: both <Workbook and <ss:Workbook match.
  const isWorkbook = /<(\w+:)?workbook\b/i.test(text.slice(0, 400));
  return text.startsWith("<") && !isWorkbook ? text : undefined;
}

const MOST_COLUMNS = 256;
const unseen = new Set(["head", "script", "style", "template"]);
const tableSections = new Set(["thead", "tbody", "tfoot"]);
const lines = new Set([
  "br",
  "div",
  "h1",
  "h2",
  "h3",
  "h4",
  "h5",
  "h6",
  "li",
  "p",
  "pre",
  "section",
  "table",
  "text",
  "w:p",
]);

const changes = new Map(Object.entries({ s: "struck", strike: "struck", del: "del", ins: "ins" }));

/**
 * Nested line elements each add their own breaks, which are folded into one at the end:
 * <div><p>a</p></div> gives "\n\na\n", then "\na\n", and trimmed "a".
 */
export async function wordsOf(page: string): Promise<string> {
  const { parse } = await import("parse5");
  return withChanges(wordsIn(parse(page)))
    .replace(/ *\n[ \n]*/g, "\n")
    .trim();
}

const attributeOf = (node: Tree.Node, wanted: string): string | undefined =>
  "attrs" in node ? node.attrs.find(({ name }) => name === wanted)?.value : undefined;

function wordsIn(node: Tree.Node): string {
  // Breaks in the source become spaces here, so a newline in the result comes from a line element
  // or a table row.
  if (node.nodeName === "#text") return (node as Tree.TextNode).value.replace(/\s+/g, " ");
  if (node.nodeName === "img") return attributeOf(node, "alt") === FORMULA_PICTURE ? FORMULA_PICTURE : "";
  if (!("childNodes" in node) || unseen.has(node.nodeName)) return "";
  const words = withChange(
    node,
    tableSections.has(node.nodeName) ? rowsIn(node) : node.childNodes.map(wordsIn).join(""),
  );
  if (node.nodeName === "sup" || node.nodeName === "sub") return raisedText(words, node.nodeName);
  return lines.has(node.nodeName) ? `\n${words.trimEnd()}\n` : words;
}

/**
 * Takes out inner marks of the same kind first, so nested <del> elements are marked once. Each
 * piece between tabs and newlines gets its own pair, so no pair reaches over a cell or a line:
 * "a\tb" is marked as two pieces. Blank pieces stay bare. The element's name goes before its
 * style.
 */
function withChange(node: Tree.Node, words: string): string {
  const isStruck = /line-through/.test(attributeOf(node, "style") ?? "");
  const change = changes.get(node.nodeName) ?? (isStruck ? "struck" : undefined);
  if (!change) return words;
  const [begins, ends] = changeMarks[change]!;
  const plain = words.replaceAll(begins, "").replaceAll(ends, "");
  return plain.replace(/[^\n\t]+/g, (part) => (part.trim() ? begins + part + ends : part));
}

/** A tab stands between two columns. */
function rowsIn(section: Tree.ParentNode): string {
  const rows = section.childNodes.filter((node): node is Tree.Element => node.nodeName === "tr");
  const cells = rows.map((row) => row.childNodes.filter(({ nodeName }) => nodeName === "td" || nodeName === "th"));
  // A colspan that is missing, 0 or no number counts as 1, and 1000 is cut to 256. A rowspan of 0
  // stays 0, and one that is no number becomes 0.
  const grid = tableGrid(cells, (cell) => ({
    columns: Math.min(Math.max(1, Number(attributeOf(cell, "colspan") ?? 1) || 1), MOST_COLUMNS),
    rows: Math.max(0, Number(attributeOf(cell, "rowspan") || 1) || 0),
  }));
  // Array.from also visits holes, so a place without a cell, or one that a cell only reaches into,
  // gives an empty string and the later columns keep their position. Breaks inside a cell become
  // spaces, since a newline would end the row.
  const lineOf = (places: (typeof grid)[number]) =>
    Array.from(places, (place) => (place?.isBeginning ? wordsIn(place.cell) : ""))
      .map((words) => words.trim().replace(/\s*\n\s*/g, " "))
      .join("\t");
  // The index ties a line of the grid to its <tr>, whose own change marks go around the words of
  // the cells. Tabs of empty cells at the end are cut.
  return grid.map((places, index) => `\n${withChange(rows[index]!, lineOf(places)).trimEnd()}\n`).join("");
}
