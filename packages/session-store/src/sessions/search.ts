/*
 * Walks the logs of the given sessions one after another, in list order, and collects at most one
 * hit for each. Within a log, only lines that pass a filter built from the query are parsed, and
 * only those with spoken text have their long texts put back before the pattern is tried. Nothing
 * is kept between two searches.
 */
import { promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import { searchPattern, snippetAround } from "@riziro/shared/conversations";
import type { AgentSessionSearchHit } from "@riziro/shared/messages";
import type { PayloadCodec } from "../blobs";
import { linesThatMayHold } from "../blobs/line-filter";
import { createPacedReader } from "../files/paced-lines";
import type { MessagePath } from "./session-files";
import type { StoredAgentSession } from "./session-index";
import { readStoredMessage } from "./stored-message";

const MAX_HITS = 30;

/** The first match of each session, in what was said in it: what tools were given and gave back is not searched. */
export async function searchSessions(
  query: string,
  sessions: readonly StoredAgentSession[],
  messagePath: MessagePath,
  codec: PayloadCodec<SDKMessage>,
): Promise<AgentSessionSearchHit[]> {
  const hits: AgentSessionSearchHit[] = [];
  if (query.length < 2) return hits;
  const pattern = searchPattern(query);
  const isWanted = linesThatMayHold(query);
  const linesOf = createPacedReader();

  async function hitIn({
    id,
    title,
    archived = false,
  }: StoredAgentSession): Promise<AgentSessionSearchHit | undefined> {
    for await (const { bytes, index } of linesOf(messagePath(id), { isWanted })) {
      const stored = readStoredMessage(codec, id, bytes.toString()).message;
      // Checked on the cut form first, so that a line without spoken text never costs a hydrate.
      // The text is taken again afterwards, because a match may lie in a part that was stored
      // elsewhere.
      if (!stored || !spokenText(stored)) continue;
      const { message } = await codec.hydrate({ kind: "agent", id }, stored);
      const text = spokenText(message);
      const found = pattern.exec(text);
      if (!found) continue;
      return {
        sessionId: id,
        sessionTitle: title,
        messageId: message.uuid ?? "",
        messageIndex: index,
        role: message.type === "user" || message.type === "assistant" ? message.type : "status",
        ...snippetAround(text, found.index, query.length),
        matchLength: query.length,
        archived,
      };
    }
    return undefined;
  }

  for (const session of sessions) {
    try {
      const hit = await hitIn(session);
      // push returns the new length, so the thirtieth hit ends the search and later sessions are
      // not opened.
      if (hit && hits.push(hit) === MAX_HITS) break;
    } catch (error) {
      console.warn(`[Agent 会话] 无法搜索会话 (${session.id}):`, error);
    }
  }
  return hits;
}

function spokenText(message: SDKMessage): string {
  if (message.type === "system") return (message.subtype === "task_trigger" && message.message) || "";
  if (message.type !== "assistant") return promptTextOf(message) ?? "";
  // Blocks that are not text vanish here: text "a", a tool call and text "b" give "a" and "b" on
  // two lines.
  return message.message.content.flatMap((block) => (block?.type === "text" ? block.text : [])).join("\n");
}
