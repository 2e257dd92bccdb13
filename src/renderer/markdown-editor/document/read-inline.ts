/*
 * Turns the inline children of an mdast block into a flat list of ProseMirror text and breaks,
 * where nesting becomes sets of marks. `read` walks siblings and calls itself with a larger set
 * for what stands inside emphasis, a link or a pair of tags. If `letters` is given, `take` notes
 * which part of the source the shown signs come from, and `grouped` notes how far each marked
 * piece reaches. Both move the shared `last`, so pieces have to be read in the order of the text.
 */
import type { Mark, Node, Schema } from "@tiptap/pm/model";
import type { Definition, Heading, Nodes, Paragraph, Parent, PhrasingContent, TableCell } from "mdast";
import { findLetters, type Letters } from "./letters";
import type { Lines, LineStarts } from "./line-starts";
import type { VerbatimKind } from "./schema";

interface InlineReading {
  text: string;
  schema: Schema;
  lines: Lines;
  destinations: ReadonlyMap<string, Definition>;
  /** Takes down where each letter stands. */
  letters?: Letters | undefined;
}

/** Reads what stands in a paragraph. `lineStarts` say where its lines begin, and `indent` how far its first one stands in. */
export function readInline(
  { children, position }: Paragraph | Heading | TableCell,
  { text, schema, lines, destinations, letters }: InlineReading,
  lineStarts: LineStarts,
  indent: number,
): Node[] {
  const startOf = (node: Nodes | undefined) => node?.position?.start.offset;
  const endOf = (node: Nodes | undefined) => node?.position?.end.offset;
  /** Behind the last letter. Around an address that is a link by itself, the parser does not tell where things stand. */
  let last = startOf(children[0]) ?? position!.end.offset!;
  // Once false it stays false: after one piece without a known place, later offsets in `shown` and
  // `spans` would no longer belong together, so nothing more is added and the groups are dropped
  // at the end.
  let isKnown = true;

  function take(shown: string, spans: readonly number[] | undefined): void {
    if (!letters) return;
    // Each UTF-16 unit has two numbers, its start and its end in the source, so "ab" needs four.
    isKnown &&= spans?.length === shown.length * 2;
    if (!spans || !isKnown) return;
    letters.shown += shown;
    letters.spans.push(...spans);
    last = spans.at(-1) ?? last;
  }
  /** Reads a group, and takes down where it is. */
  function grouped(
    node: Nodes,
    mark: Mark,
    marks: readonly Mark[],
    read: () => Node[],
    inner?: { start: number; end: number },
  ): Node[] {
    if (!letters) return read();
    // Has to be taken before `read` runs, because that appends to `letters.shown`. Groups inside
    // this one are likewise pushed first, so inner groups come before outer ones.
    const from = letters.shown.length;
    const start = startOf(node) ?? last;
    const held = "children" in node ? (node.children as Nodes[]) : [];
    const found = read();
    // A letter fills two places in `spans`, so the group's own begin at twice its first letter.
    // They stand in for the inner edges when neither `inner` nor the children tell them.
    const own = letters.spans.slice(2 * from);
    letters.groups.push({
      from,
      to: letters.shown.length,
      start,
      end: endOf(node) ?? last,
      innerStart: inner?.start ?? startOf(held[0]) ?? own[0] ?? start,
      innerEnd: inner?.end ?? endOf(held.at(-1)) ?? own.at(-1) ?? start,
      mark,
      marks,
    });
    last = endOf(node) ?? last;
    return found;
  }
  const ownText = (node: Nodes) => lines.ownText(node, lineStarts).text;

  /** The parser drops the blanks that a line begins with. Who has pasted a log wants to see them. */
  function indentOf(line: number): { shown: string; spans: number[] } {
    // `indent` skips what belongs to the blocks around. A line that ends before that gives an
    // empty slice, thanks to `Math.max`. Two blanks at 10 give the spans 10, 11, 11, 12.
    const start = lineStarts(line) + indent;
    const shown = /^[ \t]*/.exec(text.slice(start, Math.max(start, lines.endOf(line))))![0];
    return { shown, spans: [...shown].flatMap((_, place) => [start + place, start + place + 1]) };
  }

  function readText(node: Nodes & { value: string }, isBehindBreak: boolean, marks: readonly Mark[]): Node[] {
    const found: Node[] = [];
    const line = node.position?.start.line;
    const spans = letters && findLetters(node.value, text, startOf(node) ?? last, false);
    let place = 0;
    for (const [index, value] of node.value.split("\n").entries()) {
      if (index > 0) {
        found.push(schema.node("hardBreak", null, [], marks));
        // A break counts as one letter and takes the span of the line end itself. In "a\nb", "a"
        // has numbers 0 to 1 of `spans`, the break 2 to 3 and "b" 4 to 5.
        take("\uFFFC", spans?.slice(place * 2, ++place * 2));
      }
      // The first line of a text has lost blanks only if a break node stands before it; otherwise
      // it goes on within a line.
      const hasIndent = line !== undefined && (index > 0 || isBehindBreak);
      const blanks = hasIndent ? indentOf(line + index) : undefined;
      const shown = (blanks?.shown ?? "") + value;
      if (shown) found.push(schema.text(shown, marks));
      take(shown, spans && [...(blanks?.spans ?? []), ...spans.slice(place * 2, (place += value.length) * 2)]);
    }
    return found;
  }

  function read(nodes: readonly PhrasingContent[], marks: readonly Mark[]): Node[] {
    const found: Node[] = [];
    const marked = (node: Parent, name: string, attributes?: Record<string, unknown>) => {
      const mark = schema.mark(name, attributes);
      const inner = mark.addToSet(marks as Mark[]);
      found.push(...grouped(node as Nodes, mark, inner, () => read(node.children as PhrasingContent[], inner)));
    };
    /** One piece of text that is no text of the document's own. */
    const asWritten = (node: Nodes, value: string, name: string, attributes?: Record<string, unknown>) => {
      if (!value) return;
      const mark = schema.mark(name, attributes);
      const inner = mark.addToSet(marks as Mark[]);
      found.push(
        ...grouped(node, mark, inner, () => {
          // The search begins behind the opening backticks, so for ``a`` two signs after the start
          // of the node.
          const signs = name === "code" ? /^`+/.exec(text.slice(startOf(node)))![0].length : 0;
          take(value, letters && findLetters(value, text, startOf(node)! + signs, true));
          return [schema.text(value, inner)];
        }),
      );
    };
    // A line end and the blanks after it become one space: "a\n  b" is shown as "a b".
    const verbatim = (kind: VerbatimKind, node: Nodes) =>
      asWritten(node, ownText(node).replaceAll(/\n[ \t]*/g, " "), "verbatim", { kind });
    // The node keeps how the break was written, and its single letter spans all of that, four
    // signs for "<br>".
    const breakAt = (node: Nodes, written: string) => {
      found.push(schema.node("hardBreak", { written }, [], marks));
      take("\uFFFC", [startOf(node)!, startOf(node)! + written.length]);
    };

    for (let place = 0; place < nodes.length; place++) {
      const node = nodes[place]!;
      switch (node.type) {
        case "text":
          found.push(...readText(node, nodes[place - 1]?.type === "break", marks));
          break;
        case "break":
          // Keeps the blanks or the backslash and the line end, and cuts off what the next line
          // begins with.
          breakAt(node, ownText(node).replace(/\n.*/s, "\n"));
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
          asWritten(node, node.value.replaceAll("\n", " "), "code");
          break;
        case "link":
          // Without a bracket at its start, the link is an address that stands in the text by
          // itself.
          marked(node, "link", {
            href: node.url,
            title: node.title ?? null,
            isBare: text[startOf(node) ?? -1] !== "[",
          });
          break;
        case "linkReference": {
          const target = destinations.get(node.identifier);
          const written = ownText(node);
          // "[a][b]" keeps "[b]", "[a][]" keeps "[a]", and "[a]" stays as it is.
          const reference =
            node.referenceType === "full"
              ? /\[(?:\\.|[^\][\\])*\]$/.exec(written)?.[0]
              : written.replace(/(?:\[\])?$/, "");
          marked(node, "link", { href: target?.url ?? "", title: target?.title ?? null, reference, isBare: false });
          break;
        }
        case "html": {
          if (/^<br\s*\/?>$/i.test(node.value)) {
            breakAt(node, node.value);
            break;
          }
          // The lookup is exact: a tag with attributes or in capitals is not found and stays
          // verbatim, as does a closing tag that no opening one has used up.
          const tag = markedByTags[node.value];
          // Looks among the later siblings alone. A closing tag that stands inside another node,
          // such as emphasis, does not count.
          const end = tag ? nodes.findIndex((other, at) => at > place && isTag(other, tag.end)) : -1;
          if (!tag || end < 0) {
            verbatim("html", node);
            break;
          }
          // The pair is no node of the tree, so one is made up that reaches from the first tag to
          // the second. It has no children, hence the explicit inner range: in "<u>a</u>" the
          // whole is 0 to 8 and the inside 3 to 4.
          const position = { start: node.position!.start, end: nodes[end]!.position!.end };
          const mark = schema.mark(tag.mark);
          const inner = mark.addToSet(marks as Mark[]);
          found.push(
            ...grouped(
              { type: "html", value: "", position },
              mark,
              inner,
              () => read(nodes.slice(place + 1, end), inner),
              { start: endOf(node)!, end: startOf(nodes[end])! },
            ),
          );
          // What stands between the tags has been read already; the loop goes on behind the
          // closing one.
          place = end;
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

  const found = read(children, []);
  if (letters) {
    // Without children both ends fall back to `last`, which is then the end of the block.
    const start = startOf(children[0]) ?? last;
    const end = endOf(children.at(-1)) ?? last;
    const whole = { from: 0, to: letters.shown.length, start, end, innerStart: start, innerEnd: end, marks: [] };
    // The group of the whole text comes last and has no `mark` of its own.
    letters.groups = isKnown ? [...letters.groups, whole] : [];
  }
  return found;
}

const markedByTags: Partial<Record<string, { mark: string; end: string }>> = {
  "<u>": { mark: "underline", end: "</u>" },
  "<del>": { mark: "strike", end: "</del>" },
  "<strong>": { mark: "bold", end: "</strong>" },
  "<em>": { mark: "italic", end: "</em>" },
};
const isTag = (node: PhrasingContent, tag: string) => node.type === "html" && node.value === tag;
