import { setImmediate as nextTurn } from "node:timers/promises";
import type { ConversationList } from "./conversation-list";
import type { ConversationTrees } from "./shown-branch";

/**
 * Notes of each conversation the whole path to its last message: other programs that work with the same data go by that.
 * Here the end alone is noted, since the list is written anew with every message.
 */
export async function spellOutBranches(list: ConversationList, trees: ConversationTrees): Promise<void> {
  const paths = new Map<string, string[]>();
  for (const { id, activeBranch } of list.all()) {
    if (!activeBranch) continue;
    try {
      paths.set(
        id,
        trees.shownBranch(id).places.map((place) => place.id),
      );
    } catch (error) {
      console.warn(`[对话管理] 无法记下对话的分支 (${id}):`, error);
    }
    await nextTurn();
  }
  if (paths.size === 0) return;
  list.replace(
    list.all().map((conversation) => {
      const { activeBranch, ...others } = conversation;
      const activePath = paths.get(conversation.id);
      // Somebody may have written on meanwhile.
      return activePath && activePath.at(-1) === activeBranch?.tail ? { ...others, activePath } : conversation;
    }),
  );
}
