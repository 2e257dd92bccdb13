/**
 * The active branch of a Core's chat, as pages read it. A Core gives the stored messages in the order in which they were
 * written, those of all branches, and how they hang together: the branch and the other versions of its messages follow here.
 */
import { activeBranchIn, branchTo, versionsOf, type BranchTreeSnapshot } from "@riziro/shared/conversations";
import type { ConversationMessage, RecentMessages, RecentMessagesOptions } from "@riziro/shared/messages";
import { callFor } from "./calls";
import type { Ask } from "./form";

export async function readBranchPage(
  ask: Ask,
  conversationId: string,
  limit: number,
  { beforeId }: RecentMessagesOptions = {},
): Promise<RecentMessages> {
  const { nodes, activePath } = (await ask(
    callFor("chat", ["chat:get-branch-tree", [conversationId]]),
  )) as BranchTreeSnapshot;
  const tree = new Map(Object.entries(nodes));
  const branch = beforeId === undefined ? activeBranchIn(tree, { activePath }) : branchTo(tree, beforeId).slice(0, -1);
  const wanted = branch.slice(Math.max(0, branch.length - limit));
  const texts = await readTexts(
    wanted.map(({ id }) => id),
    // Whatever was written since the first of them, in any branch.
    [...tree.values()].filter(({ createdAt }) => createdAt >= (wanted[0]?.createdAt ?? 0)).length,
  );
  const versions = versionsOf(tree, wanted);
  return {
    messages: wanted.flatMap(({ id }) => texts.get(id) ?? []),
    total: branch.length,
    hasMore: branch.length > wanted.length,
    ...(versions.length > 0 && { versions: Object.fromEntries(versions) }),
  };

  async function readTexts(ids: readonly string[], count: number): Promise<Map<string, ConversationMessage>> {
    if (ids.length === 0) return new Map();
    const { messages, hasMore } = (await ask(
      callFor("chat", ["chat:get-recent-messages", [conversationId, count]]),
    )) as RecentMessages;
    const texts = new Map(messages.map((message) => [message.id, message]));
    // Clocks go back, and somebody may have written meanwhile.
    return !hasMore || ids.every((id) => texts.has(id)) ? texts : readTexts(ids, count * 4);
  }
}
