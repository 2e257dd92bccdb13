import type { Mark, Node, Schema } from "@tiptap/pm/model";
import type { Definition, List, ListItem, Nodes, Parent, PhrasingContent, RootContent, Table } from "mdast";
import type { VerbatimKind } from "./schema";
import { parseMarkdown } from "./parser";
import { sources } from "./source";

/** Blank lines at either end belong to no block. */
export interface ReadDocument {
  blocks: Node[];
  before: string;
  after: string;
  /** The lines that say where `[text][name]` leads. They hold for every block. */
  definitions: string;
}

const propertiesPattern = /^---[ \t]*\n(?:[^]*?\n)?(?:---|\.\.\.)[ \t]*(?=\n|$)/;

export function readDocument(text: string, schema: Schema): ReadDocument {
  const properties = propertiesPattern.exec(text)?.[0] ?? "";
  // The parser must find everything where it stands in the whole text.
  const body = properties ? properties.replace(/[^\n]/g, " ") + text.slice(properties.length) : text;
  const { children } = parseMarkdown(body);
  const blocks = createReader(text, schema, children).blocks({ type: "root", children });
  if (properties) {
    const node = schema.node("verbatimBlock", { kind: "properties" satisfies VerbatimKind }, schema.text(properties));
    sources.set(node, { text: properties });
    const next = blocks[0] && sources.get(blocks[0]);
    if (next) Object.assign(next, { gap: text.slice(properties.length, startOf(children[0]!)), after: node.type.name });
    blocks.unshift(node);
  }
  const end = children.at(-1)?.position!.end.offset ?? properties.length;
  return {
    blocks: blocks.length > 0 ? blocks : [schema.node("paragraph")],
    before: properties ? "" : text.slice(0, children[0] ? startOf(children[0]) : text.length),
    after: blocks.length > 0 ? text.slice(end) : "",
    definitions: children
      .filter(({ type }) => type === "definition" || type === "footnoteDefinition")
      .map((node) => text.slice(startOf(node), node.position!.end.offset))
      .join("\n\n"),
  };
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
  const rawOf = (node: Nodes) => text.slice(startOf(node), node.position!.end.offset);
  const textOf = (value: string) => (value ? [schema.text(value)] : []);
  const verbatimBlock = (kind: VerbatimKind, value: string) => schema.node("verbatimBlock", { kind }, textOf(value));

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

  function blocks(parent: { type: Nodes["type"]; children: Nodes[] }): Node[] {
    const nodes: Node[] = [];
    let end: number | undefined;
    for (const child of parent.children) {
      const node = block(child);
      const gap = end === undefined ? undefined : text.slice(end, startOf(child)).replace(/[^\n]/g, "");
      // Whoever leaves several lines free wants to see the room.
      const spare = parent.type === "root" && gap ? Math.floor((gap.length - 2) / 2) : 0;
      const own = ownText(child);
      for (let blank = 0; blank < spare; blank++) {
        const empty = schema.node("paragraph");
        sources.set(empty, { text: "", gap: "\n\n", after: nodes.at(-1)!.type.name });
        nodes.push(empty);
      }
      if (own !== undefined) {
        sources.set(node, { text: own, gap: gap?.slice(Math.max(0, spare) * 2), after: nodes.at(-1)?.type.name });
      }
      nodes.push(node);
      end = child.position!.end.offset!;
    }
    return nodes.length === 0 && parent.type !== "root" ? [schema.node("paragraph")] : nodes;
  }

  function block(node: Nodes): Node {
    switch (node.type) {
      case "paragraph": {
        const [only, ...others] = node.children;
        if (only?.type === "image" && others.length === 0) return pictureOf(only.url, only.alt, only.title);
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
          textOf(node.value),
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
    if (!/^\s*<(?:img|video)\s[^]*>\s*$/i.test(html)) return undefined;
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
        case "text":
          for (const [index, line] of node.value.split("\n").entries()) {
            if (index > 0) found.push(schema.node("hardBreak", null, [], marks));
            if (line) found.push(schema.text(line, marks));
          }
          break;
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
          const end = node.value === "<u>" ? nodes.findIndex((other, at) => at > place && isClosingU(other)) : -1;
          if (end < 0) verbatim("html", node);
          else {
            found.push(...inline(nodes.slice(place + 1, end), mark("underline")));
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

const isClosingU = (node: PhrasingContent) => node.type === "html" && node.value === "</u>";
