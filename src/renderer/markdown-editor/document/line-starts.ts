import type { ListItem, Nodes } from "mdast";

/** Where the own text of a block begins in a line (the first is 1): behind what stands there because of blocks around it. */
export type LineStarts = (line: number) => number;

/** Text without the signs and indents of the blocks around it. */
interface OwnText {
  text: string;
  /** Where a place of the whole text is in this one. */
  offsetOf(point: { line: number; offset: number }): number;
}

export function createLines(text: string) {
  const starts = [0];
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) starts.push(at + 1);
  const endOf = (line: number) => (line < starts.length ? starts[line]! - 1 : text.length);

  function columnAt(offset: number): number {
    let column = 0;
    for (let at = text.lastIndexOf("\n", offset - 1) + 1; at < offset; at++) {
      column += text[at] === "\t" ? 4 - (column % 4) : 1;
    }
    return column;
  }
  /** Passes over an indent of so many columns, as far as there is one. A tab may reach beyond. */
  function passIndent(from: number, columns: number): number {
    if (columns === 0) return from;
    let at = from;
    for (const end = columnAt(from) + columns; columnAt(at) < end && /[ \t]/.test(text[at] ?? "");) at++;
    return at;
  }
  const remembered = (find: LineStarts): LineStarts => {
    const found: number[] = [];
    return (line) => (found[line] ??= find(line));
  };

  return {
    starts: ((line) => starts[line - 1] ?? text.length) satisfies LineStarts,
    endOf,

    /** The starts of an item's own lines, and of those of what it holds. */
    ofItem(item: ListItem, around: LineStarts): { own: LineStarts; inner: LineStarts } {
      const { line, offset = 0 } = item.position!.start;
      const marker = /(?:[-*+]|\d+[.)])([ \t]*)/y;
      marker.lastIndex = offset;
      const [all, blanks] = marker.exec(text) as unknown as [string, string];
      const end = offset + all.length;
      const markerEnd = end - blanks.length;
      // Behind a marker that stands alone or before indented code, one blank is the item's own.
      const isOwn = end < endOf(line) && columnAt(end) - columnAt(markerEnd) <= 4;
      const width = (isOwn ? columnAt(end) : columnAt(markerEnd) + 1) - columnAt(offset);
      const indent = columnAt(offset) - columnAt(around(line));
      const first = isOwn ? end : Math.min(markerEnd + 1, endOf(line));
      return {
        own: remembered((each) => (each === line ? offset : passIndent(around(each), indent))),
        inner: remembered((each) => (each === line ? first : passIndent(around(each), indent + width))),
      };
    },
    ofQuote: (around: LineStarts): LineStarts =>
      remembered((line) => {
        const sign = / {0,3}>[ \t]?/y;
        sign.lastIndex = around(line);
        return sign.test(text) ? sign.lastIndex : around(line);
      }),

    /** Where a block begins: with its indent, unless another block begins on the same line. */
    startOf(node: Nodes, around: LineStarts): number {
      const { line, offset = 0 } = node.position!.start;
      const start = around(line);
      return start < offset && !/[^ \t]/.test(text.slice(start, offset)) ? start : offset;
    },
    ownText(node: Nodes, around: LineStarts, start = node.position!.start.offset!): OwnText {
      const { start: first, end } = node.position!;
      const lineStarts = [0];
      let own = text.slice(start, end.line === first.line ? end.offset : endOf(first.line));
      for (let line = first.line + 1; line <= end.line; line++) {
        lineStarts.push(own.length + 1);
        own += `\n${text.slice(around(line), line === end.line ? end.offset : endOf(line))}`;
      }
      return {
        text: own,
        offsetOf: ({ line, offset }) =>
          line === first.line ? offset - start : lineStarts[line - first.line]! + Math.max(0, offset - around(line)),
      };
    },
  };
}

export type Lines = ReturnType<typeof createLines>;
