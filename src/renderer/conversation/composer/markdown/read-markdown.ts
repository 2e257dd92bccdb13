import type { Node, Schema } from "@tiptap/pm/model";
import { toHtml } from "hast-util-to-html";
import remarkCjkFriendly from "remark-cjk-friendly";
import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import remarkRehype from "remark-rehype";
import { unified } from "unified";
import { readHtml } from "./read-html";
import { writeMarkdown } from "./write-markdown";

const reader = unified()
  .use(remarkParse)
  .use(remarkGfm, { singleTilde: false })
  .use(remarkCjkFriendly)
  .use(remarkRehype, {
    handlers: {
      text: (_, { value }: { value: string }) =>
        value
          .split(/(\n)/)
          .map((piece) =>
            piece === "\n"
              ? { type: "element", tagName: "br", properties: {}, children: [] }
              : { type: "text", value: piece },
          ),
    },
  });
type Block = ReturnType<typeof reader.parse>["children"][number];

/** The browser lays a whole paragraph out anew at every key, so a long one is held in several that continue it. */
const linesInOnePiece = 20;
/** More than this is a log or a file rather than a message, and reading it would hold up the window. */
const longestMarkdown = 20_000;

/** Text as it stands: a blank line parts two paragraphs. */
export function readPlainText(text: string, schema: Schema): Node[] {
  return text.split("\n\n").flatMap((paragraph) => {
    const lines = paragraph.split("\n");
    return Array.from({ length: Math.ceil(lines.length / linesInOnePiece) }, (_, place) => {
      const own = lines.slice(place * linesInOnePiece, (place + 1) * linesInOnePiece);
      const nodes = own.flatMap((line) => [schema.node("hardBreak"), ...(line ? [schema.text(line)] : [])]);
      return schema.node("paragraph", { continues: place > 0 }, nodes.slice(1));
    });
  });
}

/**
 * A block becomes formatting only when writing it back gives the very same text. So `__init__`, `C:\*.txt` and the
 * indentation of a log, which a Markdown reader would change, stay as they are.
 */
export function readMarkdown(text: string, schema: Schema): Node[] {
  // Readers descend once for each sign at the start of a line.
  if (text.length > longestMarkdown || /^[-+*>\d. \t]{200}/m.test(text)) return readPlainText(text, schema);
  const nodes: Node[] = [];
  let done = 0;
  for (const block of reader.parse(text).children) {
    const start = block.position!.start.offset!;
    const end = block.position!.end.offset!;
    const beginsAlone = start === done || (start - 2 >= done && text.startsWith("\n\n", start - 2));
    const isLast = end === text.length || (block.type !== "paragraph" && text.slice(end) === "\n");
    const node = beginsAlone && (isLast || text.startsWith("\n\n", end)) && formatted(block, schema);
    if (!node || writeMarkdown(node) !== text.slice(start, end)) continue;
    if (start > done) nodes.push(...readPlainText(text.slice(done, start - 2), schema));
    nodes.push(node);
    done = end + 2;
  }
  return done > text.length ? nodes : nodes.concat(readPlainText(text.slice(done), schema));
}

function formatted(block: Block, schema: Schema): Node | null {
  if (block.type === "paragraph" && block.children.every(({ type }) => type === "text")) return null;
  try {
    return readHtml(toHtml(reader.runSync({ type: "root", children: [block] })), schema).firstChild;
  } catch {
    return null; // It is nested too deep.
  }
}
