/*
 * Finds the sessions in whose messages a query was spoken, by reading their logs from disk one
 * after another. searchSessions asks the function made by createSessionSearch for the first match
 * of each session and turns it into a hit. A line has to pass the filter made from the query, then
 * parse and hold spoken text, before it is hydrated and really searched. The matcher, the filter
 * and the reader are made once and serve all sessions of one search.
 */
import { textsIn } from "@riziro/shared";
import { userMessageTitleText } from "@riziro/shared/transcripts";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { createMessageSearch, snippetOf } from "@riziro/shared/conversations";
import type { AgentSessionSearchHit } from "@riziro/shared/messages";
import type { PayloadCodec } from "../blobs";
import { linesThatMayHold } from "../blobs/line-filter";
import { createPacedReader } from "../files/paced-lines";
import type { MessagePath } from "./session-files";
import type { StoredAgentSession } from "./session-index";
import { readStoredMessage } from "./stored-message";

const MAX_HITS = 30;

interface SessionMatch extends Pick<AgentSessionSearchHit, "snippet" | "matchStart" | "matchLength"> {
  message: SDKMessage;
  /** Where its line begins in the log. */
  start: number;
}

/** The first match in a session. A log that cannot be read has none. */
export type SessionSearch = (sessionId: string) => Promise<SessionMatch | undefined>;

/** Looks at what was said: what tools were given and gave back is not searched. */
export function createSessionSearch(
  query: string,
  messagePath: MessagePath,
  codec: PayloadCodec<SDKMessage>,
): SessionSearch {
  const { find } = createMessageSearch(query);
  const filter = linesThatMayHold(query);
  const linesOf = createPacedReader();

  return async (id) => {
    // Counts UTF-16 units: "a" finds nothing and opens no log, "ab" is searched.
    if (query.length < 2) return undefined;
    try {
      for await (const { bytes, start } of linesOf(messagePath(id), filter)) {
        const stored = readStoredMessage(codec, id, bytes.toString()).message;
        if (!stored || !spokenText(stored)) continue;
        // The stored form may hold only the beginning of a long text, so the match is sought in
        // the hydrated message.
        const { message } = await codec.hydrate({ kind: "agent", id }, stored);
        const found = find(spokenText(message), message.type !== "assistant");
        if (found) return { message, start, ...snippetOf(found) };
      }
    } catch (error) {
      // A failure ends the search of this session only; searchSessions goes on with the next.
      console.warn(`[Agent 会话] 无法搜索会话 (${id}):`, error);
    }
    return undefined;
  };
}

export async function searchSessions(
  query: string,
  sessions: readonly StoredAgentSession[],
  messagePath: MessagePath,
  codec: PayloadCodec<SDKMessage>,
): Promise<AgentSessionSearchHit[]> {
  const hits: AgentSessionSearchHit[] = [];
  const findIn = createSessionSearch(query, messagePath, codec);
  for (const { id, title, archived = false } of sessions) {
    const match = await findIn(id);
    if (!match) continue;
    const { message, start, ...place } = match;
    // The index needs a second, unfiltered reading, as the search has not seen the lines its
    // filter held back. Only sessions with a hit pay for it.
    hits.push({
      sessionId: id,
      sessionTitle: title,
      messageId: message.uuid ?? "",
      messageIndex: await linesBefore(messagePath(id), start),
      role: message.type === "user" || message.type === "assistant" ? message.type : "status",
      ...place,
      archived,
    });
    // The order of the sessions decides which ones are found once there are more than 30.
    if (hits.length === MAX_HITS) break;
  }
  return hits;
}

async function linesBefore(path: string, place: number): Promise<number> {
  let count = 0;
  for await (const { start } of createPacedReader()(path)) {
    // The line at the place itself is not counted: with lines beginning at 0, 40 and 95, the place
    // 95 gives index 2.
    if (start >= place) break;
    count++;
  }
  return count;
}

function spokenText(message: SDKMessage): string {
  if (message.type === "system") return (message.subtype === "task_trigger" && message.message) || "";
  if (message.type !== "assistant") return userMessageTitleText(message);
  return textsIn(message.message.content).join("\n");
}
