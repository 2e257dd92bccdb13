/*
 * Writes transcript rows as one Markdown text, with a heading only where the role changes. Within
 * a row the author comes first, then the text, then the tools; longer gaps shrink to one blank
 * line.
 */
import type { TranscriptRow } from "./transcript";

const headings: Record<TranscriptRow["role"], string> = { user: "## 用户", assistant: "## 助手", system: "## 系统" };

export function renderTranscriptMarkdown(rows: readonly TranscriptRow[]): string {
  const paragraphs: string[] = [];
  rows.forEach(({ role, author, text, toolSummaries }, index) => {
    if (role !== rows[index - 1]?.role) paragraphs.push(headings[role]);
    if (author) paragraphs.push(`> 来源作者: ${author.type}${author.id ? ` (${author.id})` : ""}`);
    if (text !== "") paragraphs.push(text);
    paragraphs.push(...toolSummaries.map((summary) => `> [工具: ${summary}]`));
  });
  return `${paragraphs
    .join("\n\n")
    .replace(/\n{3,}/g, "\n\n")
    .trimEnd()}\n`;
}
