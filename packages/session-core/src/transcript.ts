/*
 * Turns message groups into flat rows of text with an estimated size, and picks some of these rows
 * by range, head, tail or page. `buildTranscriptRows` sets each row's `index` before any
 * selection, so a picked row still tells its place in the whole list.
 */
import { normalizeMessageProvenance, type Actor, type MessageProvenance } from "@riziro/shared/provenance";
import { collectAssistantText } from "./assistant-text";
import { groupPreviewText } from "./group-text";
import type { MessageGroup } from "./message-groups";
import { isGoalNotice, userMessageTitleText } from "./user-text";

export interface TranscriptRow {
  /** The group's place in the list of groups. */
  index: number;
  role: "user" | "assistant" | "system";
  createdAt?: number;
  text: string;
  toolSummaries: string[];
  preview: string;
  /** Estimated. */
  tokens: number;
  author?: Actor;
  provenance?: MessageProvenance;
  /** Only for turns of an agent. */
  model?: string;
}

export function buildTranscriptRows(groups: readonly MessageGroup[]): TranscriptRow[] {
  return groups.map((group, index) => {
    // A turn's origin is read from its last message.
    const source = group.type === "assistant-turn" ? group.assistantMessages.at(-1) : group.message;
    const provenance = normalizeMessageProvenance(source?._provenance);
    const { text, toolSummaries } = textOf(group);
    return {
      index,
      role: group.type === "assistant-turn" ? "assistant" : group.type,
      createdAt: group.type === "assistant-turn" ? group.createdAt : group.message._createdAt,
      text,
      toolSummaries,
      preview: groupPreviewText(group),
      tokens: estimateTokens([text, ...toolSummaries].join(" ")),
      ...(provenance && { author: provenance.author, provenance }),
      ...(group.type === "assistant-turn" && group.model && { model: group.model }),
    };
  });
}

function textOf(group: MessageGroup): { text: string; toolSummaries: string[] } {
  if (group.type === "assistant-turn") return collectAssistantText(group.assistantMessages);
  const { message } = group;
  // The preview is the fallback, and what goal notices keep. Task triggers and other user messages
  // replace it below.
  let text = groupPreviewText(group);
  if (message.type === "system" && message.subtype === "task_trigger") text = message.message || "任务来源";
  if (message.type === "user" && !isGoalNotice(message)) text = userMessageTitleText(message);
  return { text, toolSummaries: [] };
}

/** A Chinese character is about one token, of other texts about four characters are. */
function estimateTokens(text: string): number {
  let quarters = 0;
  // Counts quarters of a token for each UTF-16 unit: "你好abc" makes 4 + 4 + 3 = 11 quarters,
  // rounded up to 3 tokens.
  for (let index = 0; index < text.length; index++) quarters += text.charCodeAt(index) >= 0x2e80 ? 4 : 1;
  return Math.ceil(quarters / 4);
}

/** The first of them that is given counts. */
export interface TranscriptSelection {
  /** Two indexes, both included, in any order. */
  range?: readonly [number, number];
  head?: number;
  tail?: number;
  offset?: number;
  limit?: number;
}

export function selectTranscriptRows(rows: readonly TranscriptRow[], selection: TranscriptSelection): TranscriptRow[] {
  const { range, head, tail, offset = 0, limit = Infinity } = selection;
  const start = Math.max(0, offset);
  // Compares the rows' own indexes, not their positions, so it also fits a list with gaps. [5, 2]
  // selects the same rows as [2, 5].
  if (range) return rows.filter(({ index }) => index >= Math.min(...range) && index <= Math.max(...range));
  if (head !== undefined) return rows.slice(0, Math.max(0, head));
  // Counted from the length because `slice(-0)` would return everything. Of 10 rows, a tail of 3
  // starts at 7 and a tail of 0 at 10, which gives none.
  if (tail !== undefined) return rows.slice(rows.length - Math.min(rows.length, Math.max(0, tail)));
  // Without a limit the end is Infinity, which `slice` takes as the end of the list.
  return rows.slice(start, start + Math.max(0, limit));
}
