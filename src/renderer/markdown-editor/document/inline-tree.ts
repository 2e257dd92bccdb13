/*
 * Turns the inline nodes of a block into a tree for the Markdown library, and writes such a tree
 * in several ways from which a caller can choose. Marks that neighbours share are opened one by
 * one, each around the longest run that has it, until only leaves are left. Where it is known how
 * a part was written before, that goes into the tree as it is, and the library's own signs are
 * used for the rest. Nothing is kept between two calls.
 */
import { Mark, type Node } from "@tiptap/pm/model";
import type { Delete, Emphasis, PhrasingContent, RootContent, Strong } from "mdast";
import type { Handle } from "mdast-util-to-markdown";
import { writeTree, type AsWritten } from "./parser";
import { escapeSigns, plainWritings } from "./plain-text";

/** How parts of a text were written before. */
export interface KnownWritings {
  /**
   * The first one with an equal mark is taken, whichever part of the text it came from.
   */
  signs: readonly { mark: Mark; opening: string; closing: string }[];
  writings: ReadonlyMap<Node, string>;
}

/**
 * Between a quotation mark and a letter "**" does not count, and the library would write that letter as a number to make
 * it count. No person could read that, so there a pair of tags takes the place of the signs.
 */
export function writings(children: RootContent[]): string[] {
  const handlers = [...plainWritings, escapeSigns].map((write) => ({
    text: ({ value }: { value: string }) => write(value),
  }));
  // Drops the texts in which the library had to write a letter beside a sign as a number. All of
  // them may go; those with tags are still there then.
  const plain = handlers
    .map((each) => writeTree({ type: "root", children }, each))
    .filter((text) => !/[*_~]&#x|&#x[\dA-F]+;[*_~]/.test(text));
  return [...plain, ...handlers.map((each) => writeTree({ type: "root", children }, { ...each, ...withTags }))];
}

const writeTags =
  (tag: string, signs?: string): Handle =>
  (node: Delete | Emphasis | Strong, _, state, info) => {
    // Written as if between tags, since it is not known yet whether signs will do: what the inside
    // begins and ends with decides that.
    const inner = state.containerPhrasing(node, { ...info, before: ">", after: "<" });
    const isCounted = !isLostBetween(info.before, inner[0]!) && !isLostBetween(info.after, inner.at(-1)!);
    // In `x**“重点”**` the x stands before a quotation mark, so this gives `<strong>“重点”</strong>`.
    // With 甲 in place of x the signs stay.
    return signs && isCounted ? signs + inner + signs : `<${tag}>${inner}</${tag}>`;
  };
/**
 * No signs are given for `del`, so here it gets its tags in any case.
 */
const withTags = { delete: writeTags("del"), strong: writeTags("strong", "**"), emphasis: writeTags("em", "*") };

/** Chinese letters are in no sign's way. */
const isLostBetween = (outer: string, inner: string) =>
  /[\p{L}\p{N}]/u.test(outer) && !/\p{scx=Han}/u.test(outer) && /[\p{P}\p{S}]/u.test(inner);

type Written = PhrasingContent | AsWritten;

/** Neighbours that share a mark stand inside one pair of its signs. `lineEnd` takes the place of ends of lines. */
export function inlineTree(
  nodes: readonly Node[],
  lineEnd: string | undefined,
  open: readonly Mark[] = [],
  known?: KnownWritings,
): PhrasingContent[] {
  const lines = nodes.map((node, place) => {
    // Blanks aside, what comes next decides: of two line ends with nothing but blanks between
    // them, the first is written as `<br>` and the second stays as it is.
    const next = node.isText ? undefined : nodes.slice(place + 1).find(({ text }) => text?.trim() !== "");
    // A blank line would end the paragraph.
    return !next || next.isText ? node : node.type.create({ written: "<br>" }, null, node.marks);
  });
  return treeOfLines(lines, lineEnd, open, known);
}

/**
 * Each turn passes the chosen mark on in `open`, so there is one less to open further in, and that
 * ends the recursion. A bold “a” before a bold and italic “b” becomes one strong part that holds
 * the text a and an emphasis with b.
 */
function treeOfLines(
  nodes: readonly Node[],
  lineEnd: string | undefined,
  open: readonly Mark[],
  known: KnownWritings | undefined,
): PhrasingContent[] {
  const tree: Written[] = [];
  for (let start = 0; start < nodes.length;) {
    const node = nodes[start]!;
    // Code ends with its line.
    const marks = node.marks.filter((each) => !each.isInSet(open) && (node.isText || !isCode(each.type.name)));
    // Within code and what stands as it is written, nothing else is formatted.
    const mark = marks.find(({ type, attrs }) => !isCode(type.name) && !attrs.isBare) ?? marks.at(-1);
    let end = start + 1;
    const isWhole = mark !== undefined && isCode(mark.type.name);
    // Other marks may begin and end within a run, but not within code, so there the neighbours
    // must have the same marks throughout.
    while (mark && nodes[end] && (isWhole ? isSameCode(node, nodes[end]!) : mark.isInSet(nodes[end]!.marks))) end++;
    const group = nodes.slice(start, end);
    // Looked up by the node object, not by equal content: a node that was made anew, like the
    // `<br>` above, has no earlier writing. It is used only when all marks of the node are open.
    const written = known?.writings.get(node);
    if (!mark) tree.push(written === undefined ? leafTree(node, lineEnd) : rawTree(written));
    else if (mark.type.name === "verbatim") tree.push(rawTree(joinedTexts(group)));
    else if (mark.type.name === "code") tree.push({ type: "inlineCode", value: joinedTexts(group) });
    else tree.push(...markedTree(mark, treeOfLines(group, lineEnd, [...open, mark], known), known));
    start = end;
  }
  return tree as PhrasingContent[];
}

/** An address is no link there. */
const isSameCode = (one: Node, other: Node) => other.isText && Mark.sameSet(marksOf(one), marksOf(other));
const marksOf = ({ marks }: Node) => marks.filter(({ attrs }) => !attrs.isBare);
const isCode = (name: string) => name === "code" || name === "verbatim";
const joinedTexts = (nodes: readonly Node[]) => nodes.map((node) => node.text ?? " ").join("");
const rawTree = (value: string): Written => ({ type: "written", value });

function leafTree(node: Node, lineEnd: string | undefined): Written {
  if (node.isText) return { type: "text", value: node.text! };
  const written = node.attrs.written as string;
  // Only a break that also ends its line in the text gives way; `<br>` needs no other form.
  return rawTree(lineEnd && written.endsWith("\n") ? lineEnd : written);
}

interface LinkAttributes {
  href: string;
  title: string | null;
  /**
   * Stands right behind the closing bracket, as it is. Null when the link carries its address
   * itself.
   */
  reference: string | null;
  isBare: boolean;
}

function markedTree(mark: Mark, children: PhrasingContent[], known?: KnownWritings): Written[] {
  const signs = known?.signs.find((each) => each.mark.eq(mark));
  if (mark.type.name === "link") {
    if (signs) return [rawTree(signs.opening), ...children, rawTree(signs.closing)];
    const { href, title, reference, isBare } = mark.attrs as LinkAttributes;
    if (isBare) return children;
    if (reference !== null) return [rawTree("["), ...children, rawTree(`]${reference}`)];
    return [{ type: "link", url: href, title, children }];
  }
  // Signs that touch a blank on their inner side would not count.
  const [first, last] = [children[0], children.at(-1)];
  // Blanks at the edges move outside: bold “ 粗 ” becomes a blank, `**粗**` and a blank.
  const [, leading = ""] = first?.type === "text" ? (/^(\s*)/.exec(first.value) ?? []) : [];
  if (first?.type === "text") first.value = first.value.slice(leading.length);
  // Only after the leading blanks are cut off: first and last may be the same text, and one of
  // blanks alone would otherwise be counted from both sides.
  const [, trailing = ""] = last?.type === "text" ? (/(\s*)$/.exec(last.value) ?? []) : [];
  if (last?.type === "text") last.value = last.value.slice(0, last.value.length - trailing.length);
  const blank = (value: string): Written[] => (value ? [{ type: "text", value }] : []);
  const inner = children.filter((child) => child.type !== "text" || child.value);
  // Signs around nothing would be read as plain letters, so only the blanks are left.
  if (inner.length === 0) return [...blank(leading), ...blank(trailing)];
  const marked = signs ? [rawTree(signs.opening), ...inner, rawTree(signs.closing)] : withSigns(mark.type.name, inner);
  return [...blank(leading), ...marked, ...blank(trailing)];
}

function withSigns(name: string, children: PhrasingContent[]): Written[] {
  if (name === "bold") return [{ type: "strong", children }];
  if (name === "italic") return [{ type: "emphasis", children }];
  if (name === "strike") return [{ type: "delete", children }];
  // Whatever is none of the three ends up underlined, so another kind of mark needs its own line
  // above.
  return [rawTree("<u>"), ...children, rawTree("</u>")];
}

export function mediaTree({ type, attrs }: Node): PhrasingContent {
  const { src, alt, title, poster } = attrs as Record<"src" | "alt" | "title" | "poster", string>;
  if (type.name === "markdownImage") return { type: "image", url: src, alt, title: title || null };
  // An empty value leaves its attribute out. “&” has to be replaced first, or the “&” of `&quot;`
  // and `&lt;` would be escaped again.
  const attribute = (name: string, value: string) =>
    value && ` ${name}="${value.replaceAll("&", "&amp;").replaceAll('"', "&quot;").replaceAll("<", "&lt;")}"`;
  const source = `<video controls${attribute("src", src)}${attribute("poster", poster)}${attribute("title", title)}></video>`;
  return { type: "html", value: source };
}
