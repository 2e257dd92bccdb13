import remarkCjkFriendly from "remark-cjk-friendly/parseOnly";
import remarkGfm from "remark-gfm";
import type { PluggableList } from "unified";
import { emptyTasks } from "./empty-tasks";
import { listsBehindCode } from "./lists-behind-code";
import { sentencePieces } from "./sentence-pieces";
import { writtenNumbers } from "./written-numbers";

/** What Markdown is, wherever it is read: in replies, notes, previews and copies. */
export const markdownSyntax: PluggableList = [
  [remarkGfm, { singleTilde: false }],
  remarkCjkFriendly,
  emptyTasks,
  listsBehindCode,
  sentencePieces,
  writtenNumbers,
];
