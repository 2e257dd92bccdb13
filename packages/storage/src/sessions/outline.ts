/** The prompts of a session and the beginning of each answer. A log is read once; later only what it has grown by. */
import { groupPreviewText, groupSdkMessages, isSaidByOthers } from "@riziro/shared/transcripts";
import { promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentNavigationEntry } from "@riziro/shared/messages";
import { createPacedReader } from "../files/paced-lines";

export interface Outline {
  entries: AgentNavigationEntry[];
  /** Where the last turn begins, which may still grow: in the file, among the lines, among the entries. */
  lastTurn: { byte: number; line: number; entry: number };
}

export const EMPTY_OUTLINE: Outline = { entries: [], lastTurn: { byte: 0, line: 0, entry: 0 } };

export async function extendOutline(
  known: Outline,
  path: string,
  parse: (line: string) => SDKMessage | undefined,
): Promise<Outline> {
  const { byte, line: firstLine, entry } = known.lastTurn;
  const entries = known.entries.slice(0, entry);
  let { lastTurn } = known;
  let nextLine = firstLine;
  for await (const { bytes, start } of createPacedReader()(path, { from: byte })) {
    const message = parse(bytes.toString());
    const index = nextLine++;
    if (!message || message.parent_tool_use_id) continue;
    if (promptTextOf(message) !== undefined) {
      lastTurn = { byte: start, line: index, entry: entries.length };
      const relayed = isSaidByOthers(message) && { isRelayed: true as const };
      entries.push({ id: message.uuid ?? "", role: "user", ...relayed, preview: previewOf(message), index });
    } else if (message.type === "assistant") {
      const answer = entries.at(-1);
      const model = message._channelModelId ?? message.message.model;
      if (answer?.role === "assistant") answer.preview ||= previewOf(message);
      else
        entries.push({
          id: message.uuid ?? "",
          role: "assistant",
          preview: previewOf(message),
          index,
          ...(model && { model }),
        });
    }
  }
  return { entries, lastTurn };
}

const previewOf = (message: SDKMessage) => groupSdkMessages([message]).map(groupPreviewText).join("");
