export { MarkdownRichEditor } from "./lazy-markdown-rich-editor";
export type { MarkdownRichEditorProps } from "./markdown-rich-editor";
