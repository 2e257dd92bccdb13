/** Where a runtime's own record of a conversation must end, so that the model knows the kept messages and no others. */
import type { LineMeaning } from "@riziro/agent-core/contract";
import {
  answeredCallIdsOf,
  isMainReply,
  promptTextOf,
  type SDKAssistantMessage,
  type SDKMessage,
} from "@riziro/shared/agent-messages";

/** The index of the last line to keep. What the log has after it, the next turn tells the model. */
export function findCutPoint(
  kept: readonly SDKMessage[],
  lines: readonly LineMeaning[],
  replyIdOf: (reply: SDKAssistantMessage) => string | undefined,
): number | undefined {
  const lineOfReply = new Map(lines.flatMap(({ reply }, line) => (reply ? [[reply, line] as const] : [])));
  const lineOf = (message: SDKMessage) =>
    isMainReply(message) ? lineOfReply.get(replyIdOf(message) ?? "") : undefined;
  const anchor = kept.findLastIndex((message) => lineOf(message) !== undefined);
  if (anchor < 0) return undefined;

  // What follows a reply without being a new word of anybody's: the results of its calls, and compactions.
  const nextWord = kept.findIndex((message, place) => place > anchor && isWord(message));
  const following = kept.slice(anchor + 1, nextWord < 0 ? undefined : nextWord);
  const results = new Set(following.flatMap(answeredCallIdsOf));
  let compactions = following.filter((one) => one.type === "system" && one.subtype === "compact_boundary").length;

  let last = lineOf(kept[anchor]!)!;
  for (let line = last + 1; line < lines.length && !lines[line]!.reply; line++) {
    const meaning = lines[line]!;
    if (meaning.results?.some((id) => results.has(id)) || (meaning.endsCompaction && compactions-- > 0)) last = line;
  }
  return last;
}

function isWord(message: SDKMessage): boolean {
  const prompt = promptTextOf(message);
  return prompt === undefined ? isMainReply(message) : prompt.trim() !== "/compact";
}
