/** What a Core gives of its chats: the stored messages as they were written, and the replies that are under way. */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import type { MemoryPage } from "@riziro/desktop/memory";
import type { Works } from "./operations";

interface Message {
  id: string;
  [field: string]: unknown;
}
interface Told {
  conversationId: string;
  runId?: string;
}

export function createChats(page: MemoryPage, conversationsDir: string) {
  // Takes the last part of the id alone, so an id with slashes still points into the conversations
  // folder. The file holds one JSON object per line, and `filter(Boolean)` drops the empty string
  // behind the final newline. A conversation without a file has no messages; a line that is not
  // JSON throws.
  const messagesOf = (id: string): Message[] => {
    const file = path.join(conversationsDir, `${path.basename(id)}.jsonl`);
    const lines = existsSync(file) ? readFileSync(file, "utf8").split("\n").filter(Boolean) : [];
    return lines.map((line) => JSON.parse(line) as Message);
  };
  /** By conversation. */
  const runs = new Map<string, string>();
  const pieces = ["chat:stream:chunk", "chat:stream:reasoning", "chat:stream:tool-activity"] as const;
  // Each piece names its run anew, so a run that did not come through `begin` is known from its
  // first piece.
  for (const name of pieces) page.on(name, ({ conversationId, runId }) => void runs.set(conversationId, runId));
  const end = ({ conversationId }: Told) => void runs.delete(conversationId);
  page.on("chat:stream:complete", end);
  page.on("chat:stream:error", end);

  return {
    works: {
      "chat:get-messages": messagesOf,
      "chat:get-recent-messages"(id: string, limit: number) {
        // With 10 messages and a limit of 3 it gives messages 8 to 10, `total` 10 and `hasMore`
        // true.
        const all = messagesOf(id);
        return { messages: all.slice(-limit), total: all.length, hasMore: all.length > limit };
      },
    } as Works,
    /** Returns what to do when nothing comes of it. */
    begin({ conversationId, runId }: Required<Told>): () => void {
      // Noted before the first piece comes, so `state` already names a run that is still silent.
      runs.set(conversationId, runId);
      return () => void runs.delete(conversationId);
    },
    async state() {
      const conversations = await page.call("chat:list-conversations", true);
      return { conversations, activeRuns: Array.from(runs, ([conversationId, runId]) => ({ conversationId, runId })) };
    },
  };
}
