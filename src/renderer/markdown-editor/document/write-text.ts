import type { Mark, Node, Schema } from "@tiptap/pm/model";
import type { Delete, Paragraph, PhrasingContent, Root, RootContent } from "mdast";
import type { Handle } from "mdast-util-to-markdown";
import { writeTree } from "./parser";
import { plainWritings } from "./plain-text";
import { readBlock } from "./read-document";
import { haveSameForm } from "./same-form";

export interface WritingContext {
  schema: Schema;
  definitions: string;
}

/**
 * The Markdown of a paragraph, heading or picture. Signs are escaped only where they would be read as formatting:
 * paths, prices and names stay as people know them.
 */
export function writeTextBlock(block: Node, { schema, definitions }: WritingContext): string {
  const isHeading = block.type.name === "heading";
  const children = block.isTextblock ? inlineTree(block.children, isHeading ? " " : undefined) : [mediaTree(block)];
  const node = isHeading
    ? { type: "heading", depth: block.attrs.level as 1, children }
    : ({ type: "paragraph", children } as Paragraph);
  const root: Root = { type: "root", children: [node as RootContent] };
  const isRight = (text: string) => {
    const read = readBlock(text, definitions, schema);
    return read !== undefined && haveSameForm(read, block);
  };
  return writings(root).find(isRight) ?? writeTree(root);
}

/**
 * Between a full-width sign and a letter "~~" does not count, and the library would write that letter as a number to make
 * it count. No person could read that, so there the line through words is a pair of tags.
 */
function writings(root: Root): string[] {
  const handlers = plainWritings.map((write) => ({ text: ({ value }: { value: string }) => write(value) }));
  const plain = handlers.map((each) => writeTree(root, each)).filter((text) => !/~~&#x|&#x[\dA-F]+;~~/.test(text));
  return [...plain, ...handlers.map((each) => writeTree(root, { ...each, delete: writeTags }))];
}

const writeTags: Handle = (node: Delete, _, state, info) =>
  `<del>${state.containerPhrasing(node, { ...info, before: ">", after: "<" })}</del>`;

export function writeCell(cell: Node, { schema, definitions }: WritingContext): string {
  const lines = cell.children.flatMap((paragraph, place) => [
    ...(place > 0 ? [schema.node("hardBreak")] : []),
    ...paragraph.children,
  ]);
  const children = inlineTree(lines, "<br>");
  const root: Root = { type: "root", children: [{ type: "paragraph", children }] };
  const escape = (text: string) => text.trim().replace(/(?<!\\)\|/g, "\\|");
  const wanted = schema.node("paragraph", null, lines);
  const isRight = (text: string) => {
    const read = readBlock(`| ${text} |\n| - |`, definitions, schema)?.firstChild?.firstChild?.firstChild;
    return read != null && haveSameForm(read, wanted);
  };
  return writings(root).map(escape).find(isRight) ?? escape(writeTree(root));
}

type Written = PhrasingContent | { type: "html"; value: string };

/** Neighbours that share a mark stand inside one pair of its signs. `lineEnd` takes the place of ends of lines. */
function inlineTree(
  nodes: readonly Node[],
  lineEnd: string | undefined,
  open: readonly Mark[] = [],
): PhrasingContent[] {
  const tree: Written[] = [];
  for (let start = 0; start < nodes.length;) {
    const node = nodes[start]!;
    const mark = node.marks.find((each) => !each.isInSet(open));
    let end = start + 1;
    while (mark && end < nodes.length && mark.isInSet(nodes[end]!.marks)) end++;
    const group = nodes.slice(start, end);
    if (!mark) tree.push(leafTree(node, lineEnd));
    else if (mark.type.name === "verbatim") tree.push(rawTree(joinedTexts(group)));
    else if (mark.type.name === "code") tree.push({ type: "inlineCode", value: joinedTexts(group) });
    else tree.push(...markedTree(mark, inlineTree(group, lineEnd, [...open, mark]), joinedTexts(group)));
    start = end;
  }
  return tree as PhrasingContent[];
}

const joinedTexts = (nodes: readonly Node[]) => nodes.map((node) => node.text ?? " ").join("");
const rawTree = (value: string): Written => ({ type: "html", value });

function leafTree(node: Node, lineEnd: string | undefined): Written {
  if (node.isText) return { type: "text", value: node.text! };
  const written = node.attrs.written as string;
  return rawTree(lineEnd && written.endsWith("\n") ? lineEnd : written);
}

function markedTree(mark: Mark, children: PhrasingContent[], text: string): Written[] {
  if (mark.type.name === "link") {
    const { href, title, reference } = mark.attrs as { href: string; title: string | null; reference: string | null };
    if (reference !== null) return [rawTree("["), ...children, rawTree(`]${reference}`)];
    if (href === text && /^https?:/.test(href)) return [rawTree(href)];
    return [{ type: "link", url: href, title, children }];
  }
  // Signs that touch a blank on their inner side would not count.
  const [first, last] = [children[0], children.at(-1)];
  const [, leading = ""] = first?.type === "text" ? (/^(\s*)/.exec(first.value) ?? []) : [];
  if (first?.type === "text") first.value = first.value.slice(leading.length);
  const [, trailing = ""] = last?.type === "text" ? (/(\s*)$/.exec(last.value) ?? []) : [];
  if (last?.type === "text") last.value = last.value.slice(0, last.value.length - trailing.length);
  const blank = (value: string): Written[] => (value ? [{ type: "text", value }] : []);
  const inner = children.filter((child) => child.type !== "text" || child.value);
  return [...blank(leading), ...(inner.length > 0 ? withSigns(mark.type.name, inner) : []), ...blank(trailing)];
}

function withSigns(name: string, children: PhrasingContent[]): Written[] {
  if (name === "bold") return [{ type: "strong", children }];
  if (name === "italic") return [{ type: "emphasis", children }];
  if (name === "strike") return [{ type: "delete", children }];
  return [rawTree("<u>"), ...children, rawTree("</u>")];
}

function mediaTree({ type, attrs }: Node): PhrasingContent {
  const { src, alt, title, poster } = attrs as Record<"src" | "alt" | "title" | "poster", string>;
  if (type.name === "markdownImage") return { type: "image", url: src, alt, title: title || null };
  const attribute = (name: string, value: string) =>
    value && ` ${name}="${value.replaceAll("&", "&amp;").replaceAll('"', "&quot;").replaceAll("<", "&lt;")}"`;
  const source = `<video controls${attribute("src", src)}${attribute("poster", poster)}${attribute("title", title)}></video>`;
  return { type: "html", value: source };
}

export function fenceAround(code: string, shortest: number): string {
  return "`".repeat((code.match(/`+/g) ?? []).reduce((length, run) => Math.max(length, run.length + 1), shortest));
}
