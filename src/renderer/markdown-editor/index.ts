/**
 * An editor that gives a Markdown document back as it was: blocks that nobody has changed are written from their
 * source, and what is typed is put into the old text, where reading the result must prove it right.
 */
export { MarkdownRichEditor } from "./lazy-markdown-rich-editor";
