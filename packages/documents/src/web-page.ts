/** Many programs write a document as a web page, and give it the name of an old Word or Excel file. */
import { decodePlainText, encodingOfText } from "@riziro/shared/text-encoding";
import type { DefaultTreeAdapterTypes as Tree } from "parse5";
import { FORMULA_PICTURE } from "./formula-picture";
import { raisedText } from "./raised-text";
import { readLetter } from "./preview/mail";

/** The page that such a file holds. Undefined when it holds something else. */
export async function pageIn(bytes: Buffer): Promise<string | undefined> {
  if (encodingOfText(bytes) === undefined) return undefined;
  const text = decodePlainText(bytes).trimStart();
  // With its pictures in the same file a page has the form of a letter.
  if (/^(?:mime-version|content-type|date|from|subject|message-id):/i.test(text)) return (await readLetter(bytes)).html;
  const isWorkbook = /<(\w+:)?workbook\b/i.test(text.slice(0, 400));
  return text.startsWith("<") && !isWorkbook ? text : undefined;
}

const MOST_COLUMNS = 256;
const unseen = new Set(["head", "script", "style", "template"]);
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
  "tr",
  "w:p",
]);

export async function wordsOf(page: string): Promise<string> {
  const { parse } = await import("parse5");
  return wordsIn(parse(page))
    .replace(/ *\n[ \n]*/g, "\n")
    .trim();
}

function wordsIn(node: Tree.Node): string {
  if (node.nodeName === "#text") return (node as Tree.TextNode).value.replace(/\s+/g, " ");
  if (node.nodeName === "img") {
    const isFormula = (node as Tree.Element).attrs.some(
      ({ name, value }) => name === "alt" && value === FORMULA_PICTURE,
    );
    return isFormula ? FORMULA_PICTURE : "";
  }
  if (!("childNodes" in node) || unseen.has(node.nodeName)) return "";
  const words = node.childNodes.map(wordsIn).join("");
  if (node.nodeName === "td" || node.nodeName === "th") {
    const columns = Number((node as Tree.Element).attrs.find(({ name }) => name === "colspan")?.value ?? 1);
    return words.trim().replace(/\s*\n\s*/g, " ") + "\t".repeat(Math.min(Math.max(1, columns || 1), MOST_COLUMNS));
  }
  if (node.nodeName === "sup" || node.nodeName === "sub") return raisedText(words, node.nodeName);
  return lines.has(node.nodeName) ? `\n${words.trimEnd()}\n` : words;
}
