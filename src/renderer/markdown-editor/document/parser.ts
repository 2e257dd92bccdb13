/*
 * Reads Markdown into an mdast tree and writes such a tree back as text. Both ways lead through
 * the held-pictures helpers, which hand the parser a `short` text and the writer an `image`
 * handler. For nodes of type `written` the handler gives out their value as it stands.
 */
import type { Root } from "mdast";
import { toMarkdown, type Options } from "mdast-util-to-markdown";
import remarkCjkFriendly from "remark-cjk-friendly";
import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import { unified } from "unified";
import { markdownSyntax } from "../../lib/markdown/syntax";
import { parseWithoutPictures, writeWithoutPictures } from "./held-pictures";

const processor = unified().use(remarkParse).use(markdownSyntax).freeze();

const writer = unified().use(remarkGfm, { tablePipeAlign: false }).use(remarkCjkFriendly).freeze();
/**
 * Only the extensions are taken from `writer`: its plugins leave them in data() when freeze() runs
 * them.
 */
const extensions = (writer.data() as { toMarkdownExtensions: Options[] }).toMarkdownExtensions;

export const parseMarkdown = (text: string): Root => parseWithoutPictures(text, (short) => processor.parse(short));

/** A node that is already Markdown. The library would change the ends of lines around HTML. */
export interface AsWritten {
  type: "written";
  value: string;
}
const written = ({ value }: AsWritten) => value;

export function writeTree(tree: Root, handlers: Options["handlers"] = {}, bullet: Options["bullet"] = "-"): string {
  const options: Options = {
    emphasis: "*",
    bullet,
    // Behind the sign of an item, others would belong to that.
    rule: "_",
    handlers: { written, ...handlers } as Options["handlers"],
  };
  return writeWithoutPictures((image) => {
    // An `image` handler from the caller replaces this one, as it is spread later.
    const ownHandlers = { image, ...options.handlers };
    return toMarkdown(tree, { extensions, ...options, handlers: ownHandlers }).replace(/\n$/, "");
  });
}
