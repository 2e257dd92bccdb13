/*
 * Turns parsed Markdown blocks into editor nodes and keeps in `sources` the text they were written
 * in. document() goes through the topmost blocks and adds the gap above them; block() and make()
 * choose the node, and holder() goes down into quotes, lists and tables. On the way down a
 * LineStarts function is passed along, so that nested blocks know where their lines begin. Blocks
 * with others inside also get `places`, offsets in their own text between which those others
 * stand.
 */
import type { Node, Schema } from "@tiptap/pm/model";
import type { Definition, List, ListItem, Nodes, Parent, RootContent, Table, TableCell, TableRow } from "mdast";
import type { Letters } from "./letters";
import { createLines, type LineStarts } from "./line-starts";
import { readInline } from "./read-inline";
import type { VerbatimKind } from "./schema";
import { sources } from "./source";

/** Makes the editor's blocks out of the parser's. `all` also holds definitions that only help to read the others. */
export function createReader(text: string, schema: Schema, all: readonly RootContent[], letters?: Letters) {
  const destinations = new Map<string, Definition>();
  for (const node of all) {
    // Of several definitions with the same identifier the first one counts, as Markdown has it.
    if (node.type === "definition" && !destinations.has(node.identifier)) destinations.set(node.identifier, node);
  }
  const lines = createLines(text);
  const reading = { text, schema, lines, destinations, letters };
  // ProseMirror allows no empty text nodes, so an empty value has to become no node at all.
  const asTextNodes = (value: string) => (value ? [schema.text(value)] : []);

  /** `above` is what stands before the first of them. */
  function document(children: readonly RootContent[], above: { type: string; gap: string }): Node[] {
    const nodes: Node[] = [];
    let { type: after, gap } = above;
    for (const [place, child] of children.entries()) {
      const start = lines.startOf(child, lines.starts);
      if (place > 0) gap = text.slice(children[place - 1]!.position!.end.offset, start);
      // Whoever leaves several lines free wants to see the room.
      while (after && /^\n{4,}$/.test(gap)) {
        // Each turn takes two line ends from the gap: six give two empty paragraphs and leave two,
        // five give one and leave three. At the very beginning `after` is empty, and no paragraph
        // is made.
        const empty = schema.node("paragraph");
        sources.set(empty, { text: "", gap: "\n\n", after });
        nodes.push(empty);
        gap = gap.slice(2);
        after = "paragraph";
      }
      const node = block(child, lines.starts);
      // block() has already made the entry; here it is only extended, so that its text and places
      // stay.
      sources.set(node, { ...sources.get(node)!, gap, after });
      nodes.push(node);
      after = node.type.name;
    }
    return nodes;
  }

  /** `around` says where the lines of whatever holds the block begin. */
  function block(node: Nodes, around: LineStarts): Node {
    const start = lines.startOf(node, around);
    const read = make(node, around);
    // holder() makes its own entry, with places. Setting another one here would lose them.
    if (!sources.has(read)) sources.set(read, { text: lines.ownText(node, around, start).text });
    return read;
  }

  function make(node: Nodes, around: LineStarts): Node {
    const verbatim = (kind: VerbatimKind) =>
      schema.node("verbatimBlock", { kind }, asTextNodes(lines.ownText(node, around).text));
    switch (node.type) {
      case "paragraph": {
        const [only, ...others] = node.children;
        if (only?.type === "image" && others.length === 0) return pictureOf(only.url, only.alt, only.title);
        // Only a displayed formula that stands alone becomes a block. With anything beside it, it
        // is read as a part of the paragraph.
        if (only?.type === "inlineMath" && only.data.isDisplayed && others.length === 0) return verbatim("formula");
        // With its end on the same line a film is a paragraph to the parser.
        const film = only?.type === "html" ? mediaOf(lines.ownText(node, around).text) : undefined;
        return film ?? schema.node("paragraph", null, inlineOf(node, around));
      }
      case "heading":
        return schema.node("heading", { level: node.depth }, inlineOf(node, around));
      case "thematicBreak":
        return schema.node("horizontalRule");
      case "blockquote":
        return holder("blockquote", null, node, around, lines.ofQuote(around));
      case "list":
        return list(node, around);
      case "code":
        // What follows the language on the fence is kept with it: `ts` and `title=a` become `ts
        // title=a`. Without either the attribute is null.
        return schema.node(
          "codeBlock",
          { language: [node.lang, node.meta].filter(Boolean).join(" ") || null },
          asTextNodes(node.value),
        );
      case "table":
        return table(node, around);
      case "definition":
        return verbatim("definition");
      case "footnoteDefinition":
        return verbatim("note");
      case "html":
        return mediaOf(node.value) ?? verbatim("html");
      default:
        // Kinds without a case of their own keep their source in a verbatim block, so that their
        // text is not dropped.
        return verbatim("html");
    }
  }

  function inlineOf(node: Extract<Nodes, { type: "paragraph" | "heading" }>, around: LineStarts): Node[] {
    return readInline(node, reading, around, node.position!.start.offset! - lines.startOf(node, around));
  }

  /** A block that holds others. `inner` says where its lines begin for them. */
  function holder(
    name: string,
    attributes: Record<string, unknown> | null,
    node: Parent & Nodes,
    own: LineStarts,
    inner: LineStarts,
    start = lines.startOf(node, own),
    read = (child: Nodes) => block(child, inner),
  ): Node {
    const { text: ownText, offsetOf } = lines.ownText(node, own, start);
    const children = node.children as Nodes[];
    // An empty quote or item still gets a paragraph, though the parser found no child in it.
    const made = schema.node(name, attributes, children.length > 0 ? children.map(read) : [schema.node("paragraph")]);
    const places = children.flatMap((child) => {
      const { line } = child.position!.start;
      // An item is placed from its sign on, other children from where their line begins for them.
      const offset = child.type === "listItem" ? child.position!.start.offset! : lines.startOf(child, inner);
      return [offsetOf({ line, offset }), offsetOf(child.position!.end as { line: number; offset: number })];
    });
    // Two numbers stand here for each child, its start and its end, in the order of the children.
    // Without children both lie at the end: a text of three letters gives 3 and 3.
    sources.set(made, { text: ownText, places: places.length > 0 ? places : [ownText.length, ownText.length] });
    return made;
  }

  function list(node: List, around: LineStarts): Node {
    // One item without a box makes this an ordinary list, and so does a number. It is settled
    // before the items are read, because partBox() clears `checked` in some of them.
    const isTasks = !node.ordered && node.children.every(({ checked }) => checked != null);
    const item = (child: Nodes) => {
      const { own, inner } = lines.ofItem(child as ListItem, around);
      // This has to come before holder(), which reads the first paragraph and its place from the
      // positions that are changed here.
      partBox(child as ListItem, inner, isTasks);
      const { checked, position, data } = child as ListItem;
      // A missing, unreadable or zero number becomes null.
      const value = Number(data?.hProperties?.value) || null;
      const [name, attributes] = isTasks ? (["taskItem", { checked }] as const) : (["listItem", { value }] as const);
      return holder(name, attributes, child as ListItem, own, inner, position!.start.offset);
    };
    const name = isTasks ? "taskList" : node.ordered ? "orderedList" : "bulletList";
    return holder(name, node.ordered ? { start: node.start ?? 1 } : null, node, around, around, undefined, item);
  }

  /** Where all items have a box, the text begins behind it. Among others it is a part of the text. */
  function partBox(item: ListItem, inner: LineStarts, isTask: boolean): void {
    const first = item.children[0];
    if (item.checked == null || first?.type !== "paragraph") return;
    // A paragraph without content has no first child to begin at, so its end is taken.
    const start = first.children[0]?.position?.start ?? first.position!.end;
    first.position!.start = start;
    if (isTask) return;
    item.checked = null;
    const offset = inner(start.line);
    // The column goes back as far as the offset does. In `- [x] a` the letter has offset 6 and
    // column 7; if the item's text begins at offset 2, the box gets column 3, and `[x] ` becomes a
    // text of its own before `a`.
    const at = { ...start, column: start.column - (start.offset! - offset), offset };
    first.position!.start = at;
    first.children.unshift({
      type: "text",
      value: text.slice(offset, start.offset),
      position: { start: at, end: start },
    });
  }

  function table(node: Table, around: LineStarts): Node {
    const width = node.children[0]!.children.length;
    const row = (child: Nodes) => tableRow(child as TableRow, node.align ?? [], width, child === node.children[0]);
    return holder("table", null, node, around, around, undefined, row);
  }

  function tableRow(row: TableRow, align: readonly unknown[], width: number, isHead: boolean): Node {
    const start = row.position!.start.offset!;
    const places: number[] = [];
    // The head decides how many cells a row has. Missing ones are made empty, without a source or
    // places, and those beyond the width are left out. In a table three wide, a row of two cells
    // has four numbers in `places`.
    const cells = Array.from({ length: width }, (_, place) => {
      const cell = row.children[place];
      const paragraph = schema.node("paragraph", null, cell && readInline(cell, reading, lines.starts, 0));
      const made = schema.node(isHead ? "tableHeader" : "tableCell", { align: align[place] ?? null }, [paragraph]);
      if (!cell) return made;
      const { from, to } = placeInCell(cell);
      places.push(from - start, to - start);
      const written = text.slice(from, to);
      sources.set(paragraph, { text: written, isInCell: true });
      // The paragraph fills its cell, so both have the same text and the places are its two ends.
      sources.set(made, { text: written, places: [0, written.length] });
      return made;
    });
    const made = schema.node("tableRow", null, cells);
    sources.set(made, { text: text.slice(start, row.position!.end.offset), places });
    return made;
  }

  /** What a cell holds, without its bars and blanks. */
  function placeInCell(cell: TableCell): { from: number; to: number } {
    const { start, end } = cell.position!;
    const written = text.slice(start.offset, end.offset).trimEnd();
    // A bar that belongs to the text, as in `a \|`, ends where the content ends and must not be
    // cut off. A lone bar is the opening one, hence the check of the length.
    const held = cell.children.at(-1)?.position?.end.offset ?? 0;
    // The parser counts the bar behind the last cell to it.
    const hasBar = written.length > 1 && written.endsWith("|") && held < start.offset! + written.length;
    const inner = hasBar ? written.slice(0, -1) : written;
    const from = inner.startsWith("|") ? 1 : 0;
    // For a last cell `| b |` at offset 4, the closing bar goes, then one bar and one blank are
    // passed over: `from` is 6 and `to` is 7.
    const blanks = /^[ \t]*/.exec(inner.slice(from))![0].length;
    const isEmpty = from + blanks === inner.length;
    // In an empty cell both ends are the same. `|   |` at the end of a row keeps one blank before
    // that place; in `||` it lies right behind the first bar.
    const at = start.offset! + from + (isEmpty ? Math.min(1, blanks) : blanks);
    return { from: at, to: isEmpty ? at : start.offset! + inner.trimEnd().length };
  }

  const pictureOf = (src: string, alt?: string | null, title?: string | null) =>
    schema.node("markdownImage", { src, alt: alt ?? "", title: title ?? "" });

  /** A picture or film that was written as HTML, when that says nothing which the node could not hold. */
  function mediaOf(html: string): Node | undefined {
    if (!/^\s*<(?:img|video)[\s>][^]*>\s*$/i.test(html)) return undefined;
    const { body } = new DOMParser().parseFromString(html, "text/html");
    const element = body.firstElementChild;
    // A second element or any text beside the first would have no room in the node, so such HTML
    // stays source.
    if (body.children.length !== 1 || body.textContent.trim() || !element) return undefined;
    const value = (name: string) => element.getAttribute(name) ?? "";
    if (element.matches("img[src]")) return pictureOf(value("src"), value("alt"), value("title"));
    // The film's own `src` goes before that of its first `source` element. With neither, the
    // result is undefined and the caller keeps the block in another form.
    const src = value("src") || (element.querySelector("source")?.getAttribute("src") ?? "");
    return element.matches("video") && src
      ? schema.node("markdownVideo", { src, poster: value("poster"), title: value("title") })
      : undefined;
  }

  return { document };
}
