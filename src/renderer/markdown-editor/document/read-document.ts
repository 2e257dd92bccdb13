import type { Mark, Node, Schema } from "@tiptap/pm/model";
import type { Definition, List, ListItem, Nodes, Parent, PhrasingContent, RootContent, Table, Text } from "mdast";
import type { VerbatimKind } from "./schema";
import { parseMarkdown } from "./parser";
import { sources } from "./source";

export interface ReadSlice {
  blocks: Node[];
  /** Where in the text the rest begins. */
  end: number;
}

const propertiesPattern = /^---[ \t]*\n(?:[^]*?\n)?(?:---|\.\.\.)[ \t]*(?=\n|$)/;

/** The parser's work grows faster than its text, so it gets a piece at a time. */
const pieceLength = 6_000;
/** A paragraph or list that is even longer becomes several, one right below the other. */
const longestBlock = 24_000;
const mayBeSplit: ReadonlySet<string> = new Set(["paragraph", "list", "table", "blockquote"]);

/** The lines that say where `[text][name]` leads. They hold for every block of a text. */
export const definitionsIn = (text: string) => text.match(/^ {0,3}\[[^\]\n]+\]:.*$/gm)?.join("\n\n") ?? "";

export function readDocument(text: string, schema: Schema): ReadSlice {
  const slices = [...readInSlices(text, schema)];
  return { blocks: slices.flatMap(({ blocks }) => blocks), end: slices.at(-1)?.end ?? 0 };
}

/** Reads a text from its beginning, so many blocks at a time as can be read at once. */
export function* readInSlices(text: string, schema: Schema): Generator<ReadSlice> {
  const definitions = definitionsIn(text);
  let end = 0;
  let above = "";
  const properties = propertiesPattern.exec(text)?.[0];
  if (properties) {
    const block = schema.node("verbatimBlock", { kind: "properties" satisfies VerbatimKind }, schema.text(properties));
    sources.set(block, { text: properties });
    end = properties.length;
    above = block.type.name;
    yield { blocks: [block], end };
  }
  for (let length = pieceLength; ;) {
    const start = skipBlankLines(text, end);
    const lineEnd = text.indexOf("\n", start + length);
    const piece = text.slice(start, lineEnd < 0 ? undefined : lineEnd);
    const { source, all, whole } = parsePiece(piece, definitions, lineEnd < 0);
    const [first, last] = [whole[0], whole.at(-1)];
    if (!first || !last) {
      if (lineEnd < 0) return;
      length *= 2;
      continue;
    }
    const gap = text.slice(end, start + startOf(first));
    const blocks = createReader(source, schema, all).blocks({ type: "root", children: whole }, { type: above, gap });
    end = start + last.position!.end.offset!;
    above = blocks.at(-1)!.type.name;
    length = pieceLength;
    yield { blocks, end };
  }
}

function skipBlankLines(text: string, from: number): number {
  const blankLines = /(?:[ \t]*\n)*/y;
  blankLines.lastIndex = from;
  return from + blankLines.exec(text)![0].length;
}

/** `whole` are the blocks that nothing behind the piece can change. */
function parsePiece(piece: string, definitions: string, isLast: boolean) {
  const parse = (source: string) => {
    const all = parseMarkdown(source).children;
    return { source, all, whole: all.filter((node) => startOf(node) < piece.length) };
  };
  const parsed = parse(definitions && piece.includes("[") ? `${piece}\n\n${definitions}` : piece);
  const last = parsed.whole.at(-1);
  if (!last) return parsed;
  // Code without an end has taken the definitions for its own.
  if (isLast) return last.position!.end.offset! > piece.length ? parse(piece) : parsed;
  if (parsed.whole.length > 1 || piece.length < longestBlock || !mayBeSplit.has(last.type)) parsed.whole.pop();
  else if (last.type === "list" && last.children.length > 1) {
    last.children.pop();
    last.position!.end = last.children.at(-1)!.position!.end;
  }
  return parsed;
}

const startOf = (node: Nodes) => node.position!.start.offset!;

/** Reads one block that stands alone, with the definitions of its document. */
export function readBlock(text: string, definitions: string, schema: Schema): Node | undefined {
  const needed = definitions && text.includes("[") ? `${text}\n\n${definitions}` : text;
  const { children } = parseMarkdown(needed);
  const own = children.filter((node) => startOf(node) < text.length || startOf(node) === 0);
  if (own.length !== 1 || own[0]!.position!.end.offset! > text.length) return undefined;
  return createReader(needed, schema, children).blocks({ type: "root", children: own })[0];
}

function createReader(text: string, schema: Schema, all: readonly RootContent[]) {
  const destinations = new Map<string, Definition>();
  for (const node of all) {
    if (node.type === "definition" && !destinations.has(node.identifier)) destinations.set(node.identifier, node);
  }
  /** Where the lines of the paragraph that is read begin. */
  let column = 1;
  const rawOf = (node: Nodes) => text.slice(startOf(node), node.position!.end.offset);
  const asTextNodes = (value: string) => (value ? [schema.text(value)] : []);
  const verbatimBlock = (kind: VerbatimKind, value: string) =>
    schema.node("verbatimBlock", { kind }, asTextNodes(value));

  /** The lines of a block without the indents and quotation signs of what is around it. */
  function ownText(node: Nodes): string | undefined {
    const raw = rawOf(node);
    const columns = node.position!.start.column - 1;
    if (columns === 0 || !raw.includes("\n")) return raw;
    const [first, ...rest] = raw.split("\n");
    const lines = rest.map((line) => {
      let cut = 0;
      while (cut < columns && /[ >]/.test(line[cut] ?? "")) cut++;
      return line.slice(cut);
    });
    return rest.some((line) => line.slice(0, columns).includes("\t")) ? undefined : [first, ...lines].join("\n");
  }

  /** `above` is what stands before the first of them. */
  function blocks(parent: { type: Nodes["type"]; children: Nodes[] }, above?: { type: string; gap: string }): Node[] {
    const nodes: Node[] = [];
    let { type: after, gap } = above ?? {};
    for (const [place, child] of parent.children.entries()) {
      const node = block(child);
      if (place > 0) {
        gap = text.slice(parent.children[place - 1]!.position!.end.offset, startOf(child));
        if (parent.type !== "root") gap = gap.replace(/[^\n]/g, "");
      }
      // Whoever leaves several lines free wants to see the room.
      while (parent.type === "root" && after && gap && /^\n{4,}$/.test(gap)) {
        const empty = schema.node("paragraph");
        sources.set(empty, { text: "", gap: "\n\n", after });
        nodes.push(empty);
        gap = gap.slice(2);
        after = "paragraph";
      }
      const own = ownText(child);
      if (own !== undefined) sources.set(node, { text: own, gap, after });
      nodes.push(node);
      after = node.type.name;
    }
    return nodes.length === 0 && parent.type !== "root" ? [schema.node("paragraph")] : nodes;
  }

  function block(node: Nodes): Node {
    switch (node.type) {
      case "paragraph": {
        const [only, ...others] = node.children;
        if (only?.type === "image" && others.length === 0) return pictureOf(only.url, only.alt, only.title);
        // With its end on the same line a film is a paragraph to the parser.
        const film = only?.type === "html" ? mediaOf(rawOf(node)) : undefined;
        if (film) return film;
        column = node.position!.start.column;
        return schema.node("paragraph", null, inline(node.children, []));
      }
      case "heading":
        return schema.node("heading", { level: node.depth }, inline(node.children, []));
      case "thematicBreak":
        return schema.node("horizontalRule");
      case "blockquote":
        return schema.node("blockquote", null, blocks(node));
      case "list":
        return list(node);
      case "listItem":
        return node.checked == null
          ? schema.node("listItem", null, blocks(node))
          : schema.node("taskItem", { checked: node.checked }, blocks(node));
      case "code":
        return schema.node(
          "codeBlock",
          { language: [node.lang, node.meta].filter(Boolean).join(" ") || null },
          asTextNodes(node.value),
        );
      case "table":
        return table(node);
      case "math":
        return verbatimBlock("formula", ownText(node) ?? rawOf(node));
      case "definition":
        return verbatimBlock("definition", ownText(node) ?? rawOf(node));
      case "footnoteDefinition":
        return verbatimBlock("note", ownText(node) ?? rawOf(node));
      case "html":
        return mediaOf(node.value) ?? verbatimBlock("html", ownText(node) ?? rawOf(node));
      default:
        return verbatimBlock("html", ownText(node) ?? rawOf(node));
    }
  }

  function list(node: List): Node {
    const isTasks = !node.ordered && node.children.every(({ checked }) => checked != null);
    if (isTasks) return schema.node("taskList", null, blocks(node));
    for (const item of node.children) if (item.checked != null) keepBox(item);
    return node.ordered
      ? schema.node("orderedList", { start: node.start ?? 1 }, blocks(node))
      : schema.node("bulletList", null, blocks(node));
  }

  /** Among items without a box, one with a box is text that begins with it. */
  function keepBox(item: ListItem): void {
    item.checked = null;
    const first = item.children[0];
    if (first?.type !== "paragraph") return;
    const { start } = first.position!;
    const at = { ...start, column: start.column - 4, offset: start.offset! - 4 };
    first.position!.start = at;
    first.children.unshift({ type: "html", value: "", position: { start: at, end: start } });
  }

  function table({ children, align = [] }: Table): Node {
    const rows = children.map((row, rowPlace) => {
      const cells = row.children.map((cell, place) =>
        schema.node(rowPlace === 0 ? "tableHeader" : "tableCell", { align: align?.[place] ?? null }, [
          schema.node("paragraph", null, inline(cell.children, [])),
        ]),
      );
      const width = children[0]!.children.length;
      while (cells.length < width)
        cells.push(schema.node("tableCell", { align: align?.[cells.length] ?? null }, [schema.node("paragraph")]));
      const node = schema.node("tableRow", null, cells.slice(0, width));
      if (cells.length === width) sources.set(node, { text: rawOf(row) });
      return node;
    });
    return schema.node("table", null, rows);
  }

  const pictureOf = (src: string, alt?: string | null, title?: string | null) =>
    schema.node("markdownImage", { src, alt: alt ?? "", title: title ?? "" });

  /** A picture or film that was written as HTML, when that says nothing which the node could not hold. */
  function mediaOf(html: string): Node | undefined {
    if (!/^\s*<(?:img|video)[\s>][^]*>\s*$/i.test(html)) return undefined;
    const { body } = new DOMParser().parseFromString(html, "text/html");
    const element = body.firstElementChild;
    if (body.children.length !== 1 || body.textContent.trim() || !element) return undefined;
    const value = (name: string) => element.getAttribute(name) ?? "";
    if (element.matches("img[src]")) return pictureOf(value("src"), value("alt"), value("title"));
    const src = value("src") || (element.querySelector("source")?.getAttribute("src") ?? "");
    return element.matches("video") && src
      ? schema.node("markdownVideo", { src, poster: value("poster"), title: value("title") })
      : undefined;
  }

  /** The parser drops the blanks that a line begins with. Who has pasted a log wants to see them. */
  function indentsOf(node: Text, before: PhrasingContent | undefined): string[] {
    // Around an address that is a link by itself nobody knows where things stood.
    if (!node.position) return [];
    const start = before?.type === "break" ? before.position!.end.offset! : undefined;
    const lines = text.slice(start ?? startOf(node), node.position.end.offset).split("\n");
    return lines.map((line, index) =>
      index === 0 && start === undefined ? "" : /^[ \t]*/.exec(line)![0].slice(column - 1),
    );
  }

  function inline(nodes: readonly PhrasingContent[], marks: readonly Mark[]): Node[] {
    const found: Node[] = [];
    const mark = (name: string, attributes?: Record<string, unknown>) =>
      schema.mark(name, attributes).addToSet(marks as Mark[]);
    const verbatim = (kind: VerbatimKind, node: Nodes) =>
      found.push(schema.text(rawOf(node).replaceAll(/\n[ >]*/g, " "), mark("verbatim", { kind })));
    const marked = (node: Parent, name: string, attributes?: Record<string, unknown>) =>
      found.push(...inline(node.children as PhrasingContent[], mark(name, attributes)));

    for (let place = 0; place < nodes.length; place++) {
      const node = nodes[place]!;
      switch (node.type) {
        case "text": {
          const indents = indentsOf(node, nodes[place - 1]);
          for (const [index, line] of node.value.split("\n").entries()) {
            if (index > 0) found.push(schema.node("hardBreak", null, [], marks));
            const shown = (indents[index] ?? "") + line;
            if (shown) found.push(schema.text(shown, marks));
          }
          break;
        }
        case "break":
          found.push(schema.node("hardBreak", { written: rawOf(node).replace(/\n.*/s, "\n") }, [], marks));
          break;
        case "strong":
          marked(node, "bold");
          break;
        case "emphasis":
          marked(node, "italic");
          break;
        case "delete":
          marked(node, "strike");
          break;
        case "inlineCode":
          if (node.value) found.push(schema.text(node.value.replaceAll("\n", " "), mark("code")));
          break;
        case "link":
          marked(node, "link", { href: node.url, title: node.title ?? null });
          break;
        case "linkReference": {
          const target = destinations.get(node.identifier);
          const reference = /\](\[[^\]]*\])?$/.exec(rawOf(node))?.[1] ?? "";
          marked(node, "link", { href: target?.url ?? "", title: target?.title ?? null, reference });
          break;
        }
        case "html": {
          if (/^<br\s*\/?>$/i.test(node.value)) {
            found.push(schema.node("hardBreak", { written: node.value }, [], marks));
            break;
          }
          const tag = markedByTags[node.value];
          const end = tag ? nodes.findIndex((other, at) => at > place && isTag(other, tag.end)) : -1;
          if (!tag || end < 0) verbatim("html", node);
          else {
            found.push(...inline(nodes.slice(place + 1, end), mark(tag.mark)));
            place = end;
          }
          break;
        }
        case "inlineMath":
          verbatim("formula", node);
          break;
        case "footnoteReference":
          verbatim("note", node);
          break;
        default:
          verbatim("picture", node);
      }
    }
    return found;
  }

  return { blocks };
}

const markedByTags: Partial<Record<string, { mark: string; end: string }>> = {
  "<u>": { mark: "underline", end: "</u>" },
  "<del>": { mark: "strike", end: "</del>" },
};
const isTag = (node: PhrasingContent, tag: string) => node.type === "html" && node.value === tag;
