import { DOMParser as SchemaParser, type Node, type Schema } from "@tiptap/pm/model";
import { partMergedCells } from "../../../lib/part-merged-cells";
import { writeAddress } from "./write-markdown";

const markup = "h1, h2, h3, h4, h5, h6, ul, ol, li, blockquote, pre, table, strong, b, em, i, s, del, code, a, img, hr";

/** The document that it makes belongs to no window: nothing in it runs or loads. */
const parseInert = (html: string) => new DOMParser().parseFromString(html, "text/html").body;

/** What the schema has a place for, of HTML from anywhere. */
export function readHtml(html: string, schema: Schema): Node {
  return readBody(parseInert(html), schema);
}

/** Nothing when the clipboard's HTML is only text in colours, as terminals and code editors give it. */
export function readClipboardHtml(html: string, schema: Schema): Node | undefined {
  const body = parseInert(html);
  keepFragment(body);
  const outer = body.querySelector<HTMLElement>(":scope > :not(meta, style)");
  const style = outer?.getAttribute("style") ?? "";
  const isScreenText = outer?.matches("div, span") && /white-space:\s*pre\b/.test(style) && /mono|courier/i.test(style);
  return isScreenText || !body.querySelector(`${markup}, math`) ? undefined : readBody(body, schema);
}

/** Some programs put more on the clipboard than was selected, and mark the selection. The table around it stays. */
function keepFragment(body: HTMLElement): void {
  const comments = body.ownerDocument.createNodeIterator(body, NodeFilter.SHOW_COMMENT);
  const outside = body.ownerDocument.createRange();
  for (let comment = comments.nextNode(); comment; comment = comments.nextNode()) {
    const edge = /^\s*(start|end)Fragment\s*$/i.exec(comment.nodeValue ?? "")?.[1]?.toLowerCase();
    if (!edge) continue;
    outside.selectNodeContents(body);
    if (edge === "start") outside.setEndBefore(comment);
    else outside.setStartAfter(comment);
    outside.deleteContents();
  }
}

function readBody(body: HTMLElement, schema: Schema): Node {
  const replace = (selector: string, textOf: (element: Element) => string) => {
    for (const element of body.querySelectorAll(selector)) element.replaceWith(textOf(element));
  };
  replace(".katex:has(annotation), math:has(annotation)", (formula) => {
    const sign = formula.matches(".katex-display > *, [display=block]") ? "$$" : "$";
    return sign + formula.querySelector("annotation")?.textContent?.trim() + sign;
  });
  replace("svg, button, select, textarea, iframe, [hidden]", () => "");
  replace("input[type=checkbox]", (box) => (box.hasAttribute("checked") ? "[x] " : "[ ] "));
  // A picture stays its address, so that showing it fetches nothing.
  replace("img", (picture) => {
    const [name, address] = [picture.getAttribute("alt") ?? "", picture.getAttribute("src") ?? ""];
    return /^https?:/i.test(address) ? `![${name}](${writeAddress(address)})` : name;
  });
  partMergedCells(body);
  replace("pre br", () => "\n");
  for (const block of body.querySelectorAll("pre")) {
    const code = block.querySelector(":scope > code:only-child") ?? block;
    for (const line of code.querySelectorAll("div:not(:has(div))"))
      if (!line.textContent.endsWith("\n")) line.append("\n");
    code.textContent = code.textContent.replace(/\n$/, "");
  }
  const texts = body.ownerDocument.createNodeIterator(body, NodeFilter.SHOW_TEXT);
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    text.nodeValue = text.nodeValue!.replaceAll("\u00a0", " ");
  }
  return SchemaParser.fromSchema(schema).parse(body);
}
