/**
 * What an agent has written as a page. The browser keeps it from the network in any case; this tells the agent early what
 * would not work, and keeps such pages from being stored and exported.
 */
import { VISUALIZATION_LIMITS } from "@riziro/shared/limits";
import { defaultTreeAdapter, html as specification, parse, type DefaultTreeAdapterTypes as Tree } from "parse5";
import { checkVisualizationCss, isInlineResource } from "./css";
import { bytesOf, refuse } from "./fields";

/**
 * Lowercased tag names that checkElement refuses outright, whatever attributes they carry.
 */
const EMBEDDING = new Set(
  "iframe frame frameset fencedframe portal object embed applet base link audio video source track".split(" "),
);
/**
 * Refused by name alone, even with an inline or empty value. `src` and `href` are not here because
 * checkElement judges those two by their value.
 */
const ADDRESS_ATTRIBUTES = new Set(
  "srcset imagesrcset srcdoc background ping action formaction manifest codebase data".split(" "),
);

export function checkVisualizationHtml(html: string): void {
  checkElements(html);
}

/**
 * The first tests run on the source text, because the parser adds html, head and body by itself
 * and the tree no longer shows whether they were written.
 */
export function checkVisualizationFragment(html: string): void {
  if (tagOf("main").test(html)) refuse("可视化片段不能包含 <main> 标签；根容器用 #widget");
  const hasDoctype = /<\s*!doctype\b/i.test(html);
  const hasStructure = tagOf("html|head|body").test(html);
  // Both or neither: a lone body tag without a doctype is refused, and so is a doctype with none
  // of the three tags.
  if (hasDoctype !== hasStructure) {
    refuse("可视化片段如果包含 HTML 结构标签，必须是完整文档（doctype + html + head + body）");
  }
  // The lookahead makes the value end right after utf-8, so a longer name that merely starts that
  // way does not count.
  if (hasDoctype && !/<meta\b[^>]*\scharset\s*=\s*["']?utf-8(?=["'\s/>])/i.test(html)) {
    refuse('包含中文或非 ASCII 字符的完整 HTML 文档必须在 <head> 中声明 <meta charset="UTF-8">');
  }
  const elements = checkElements(html);
  // Reaches handlers inside templates too, since checkElements returns those elements as well.
  if (elements.some(({ attrs }) => attrs.some(({ name }) => /^on/i.test(name)))) {
    refuse("可视化片段必须使用 addEventListener，不能使用内联事件处理器");
  }
}

/**
 * The word boundary keeps `head` from matching a `header` tag; the optional slash lets a closing
 * tag count too.
 */
const tagOf = (names: string) => new RegExp(`<\\s*/?\\s*(${names})\\b`, "i");

function checkElements(html: string): Tree.Element[] {
  if (html.trim() === "" || bytesOf(html) > VISUALIZATION_LIMITS.maxHtmlBytes) {
    refuse("可视化 HTML 为空或超过 512 KiB 限制");
  }
  const elements = elementsOf(parse(html));
  elements.forEach(checkElement);
  return elements;
}

/** All elements, those inside of templates too: a script can bring them to life. */
function elementsOf(document: Tree.Document): Tree.Element[] {
  // An explicit stack instead of recursion, so deep nesting cannot exhaust the call stack.
  // Children are pushed in reverse so that pop yields them in document order; what a template
  // holds hangs on `content`, not on `childNodes`.
  const elements: Tree.Element[] = [];
  const left: Tree.Node[] = [document];
  for (let node = left.pop(); node; node = left.pop()) {
    if (defaultTreeAdapter.isElementNode(node)) elements.push(node);
    if ("content" in node) left.push(node.content);
    if ("childNodes" in node) left.push(...node.childNodes.toReversed());
  }
  return elements;
}

function checkElement(element: Tree.Element): void {
  const tag = element.tagName.toLowerCase();
  const isDrawing = tag === "image" && element.namespaceURI === specification.NS.SVG;
  if (EMBEDDING.has(tag)) refuse("可视化 HTML 包含不支持的外部资源标签");
  if (tag === "meta" && element.attrs.some(({ name }) => name.toLowerCase() === "http-equiv")) {
    refuse("可视化 HTML 包含外部资源指令");
  }
  for (const { name: written, value } of element.attrs) {
    // Outside of SVG and MathML the parser leaves `xlink:href` as one name, so the prefix is cut
    // for it to be judged as `href`.
    const name = written.toLowerCase().replace(/^xlink:/, "");
    if (name === "style") checkVisualizationCss(value);
    if (ADDRESS_ATTRIBUTES.has(name)) refuse("可视化 HTML 包含不支持的外部资源属性");
    if (name === "src" && !((tag === "img" || isDrawing) && isInlineResource(value))) {
      refuse("可视化 HTML 包含外部资源");
    }
    // `#part` passes as a jump within the page, while a relative path or an empty value does not.
    // An SVG image loads its picture through href, so there it needs an inline resource instead.
    if (name === "href" && !(isDrawing ? isInlineResource(value) : value.trim().startsWith("#"))) {
      refuse("可视化 HTML 包含外部资源链接");
    }
  }
  if (tag === "style") {
    checkVisualizationCss(element.childNodes.map((node) => ("value" in node ? node.value : "")).join(""));
  }
}
