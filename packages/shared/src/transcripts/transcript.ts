/*
 * Makes one row of each message group and writes the rows as Markdown. summaryOf supplies the
 * text, tools and quotes of a row, and the author comes from the provenance of a message. The
 * rendering compares neighbouring rows, so rows must come in the order of the conversation.
 */
import { normalizeMessageProvenance, type Actor } from "@riziro/shared/provenance";
import { parseQuotedFileBlocks, quoteSourceLabel, type ParsedQuote } from "../quotes";
import { collectAssistantText } from "./assistant-text";
import { groupPreviewText } from "./group-text";
import type { MessageGroup } from "./message-groups";
import { isGoalNotice, unmarkedPromptText, userMessageTitleText } from "./user-text";

interface TranscriptRow {
  role: "user" | "assistant" | "system";
  text: string;
  toolSummaries: string[];
  /** The passages that a question is about. */
  quotes?: ParsedQuote[];
  author?: Actor;
}

export function buildTranscriptRows(groups: readonly MessageGroup[]): TranscriptRow[] {
  return groups.map((group) => {
    // A turn may hold many messages; the last one's author stands for all of it.
    const source = group.type === "assistant-turn" ? group.assistantMessages.at(-1) : group.message;
    const provenance = normalizeMessageProvenance(source?._provenance);
    return {
      role: group.type === "assistant-turn" ? "assistant" : group.type,
      ...summaryOf(group),
      ...(provenance && { author: provenance.author }),
    };
  });
}

function summaryOf(group: MessageGroup): Pick<TranscriptRow, "text" | "toolSummaries" | "quotes"> {
  if (group.type === "assistant-turn") return collectAssistantText(group.assistantMessages);
  const { message } = group;
  let text = groupPreviewText(group);
  // The preview is cut, and a transcript keeps the whole message.
  if (message.type === "system" && message.subtype === "task_trigger") text = message.message || "任务来源";
  if (message.type !== "user" || isGoalNotice(message)) return { text, toolSummaries: [] };
  text = userMessageTitleText(message);
  // The quotes are read from the prompt before its context is stripped, since the title text no
  // longer has them.
  const { quotes } = parseQuotedFileBlocks(unmarkedPromptText(message));
  return { text, toolSummaries: [], ...(quotes.length > 0 && { quotes }) };
}

const headings: Record<TranscriptRow["role"], string> = { user: "## 用户", assistant: "## 助手", system: "## 系统" };

export function renderTranscriptMarkdown(rows: readonly TranscriptRow[]): string {
  const paragraphs: string[] = [];
  rows.forEach(({ role, author, text, toolSummaries, quotes = [] }, index) => {
    // The first row has none before it, so it gets a heading too.
    if (role !== rows[index - 1]?.role) paragraphs.push(headings[role]);
    if (author) paragraphs.push(`> 来源作者: ${author.type}${author.id ? ` (${author.id})` : ""}`);
    paragraphs.push(...quotes.map(writtenQuote));
    if (text !== "") paragraphs.push(text);
    paragraphs.push(...toolSummaries.map((summary) => `> [工具: ${summary}]`));
  });
  return `${paragraphs
    .join("\n\n")
    .replace(/\n{3,}/g, "\n\n")
    .trimEnd()}\n`;
}

function writtenQuote({ ref, text, ...source }: ParsedQuote): string {
  const head = `${ref === undefined ? "引用" : `引用 ${ref}`}：${quoteSourceLabel(source)}`;
  // Each line gets its own mark, and an empty one becomes a bare mark. That keeps a passage with
  // blank lines in one quote, out of reach of the shrinking of gaps above.
  return [head, ...(text ? ["", ...text.split("\n")] : [])].map((line) => `> ${line}`.trimEnd()).join("\n");
}
