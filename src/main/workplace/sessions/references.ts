/*
 * Walks through one workspace's sessions and collects hits until there are enough. A blank query
 * takes each candidate as recent; otherwise the messages are searched only where the title does
 * not match. Without a workspace the answer is empty.
 */
import type { MessageStore } from "@riziro/storage/sessions";
import type { AgentSessionReferenceHit, AgentSessionReferenceQuery } from "@riziro/shared/messages";
import { createWordFinder } from "@riziro/shared/text-search";
import type { StoredAgentSession } from "./interface";

/** The sessions that a message may point to, in the order given: by their title, or else by what was said in them. */
export async function searchAgentSessionReferences(
  { workspaceId, query = "", limit, excludeSessionId }: AgentSessionReferenceQuery,
  sessions: readonly StoredAgentSession[],
  search: MessageStore["searchEach"],
): Promise<AgentSessionReferenceHit[]> {
  const text = query.trim();
  // A limit of 0 gives 1, 200 gives 50, and a missing or infinite one gives 20.
  const most = Number.isFinite(limit) ? Math.min(50, Math.max(1, limit!)) : 20;
  const findInTitle = createWordFinder(text);
  const findIn = search(text);
  const hits: AgentSessionReferenceHit[] = [];
  for (const { id, title, updatedAt, ...session } of sessions) {
    if (!workspaceId || session.workspaceId !== workspaceId || session.draft || id === excludeSessionId) continue;
    const hit = { sessionId: id, title, updatedAt };
    if (!text || findInTitle(title).length > 0) {
      hits.push({ ...hit, matchSource: text ? "title" : "recent" });
    } else {
      // Awaited one by one, so that no further session is searched once the limit is reached.
      const found = await findIn(id);
      if (found) hits.push({ ...hit, matchSource: "message", snippet: found.snippet });
    }
    if (hits.length >= most) break;
  }
  return hits;
}
