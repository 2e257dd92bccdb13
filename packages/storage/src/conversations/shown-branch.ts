import {
  activeBranchIn,
  branchTo,
  type ConversationMessage,
  type ConversationMeta,
} from "@riziro/shared/conversations";
import type { ConversationFiles } from "./conversation-files";
import type { ConversationList } from "./conversation-list";
import type { PlacedMessage } from "./placed-message";
import type { StoredTree } from "./stored-tree";

export interface ShownBranch {
  places: PlacedMessage[];
  length: number;
  /** What was read to find them: at least all that was stored after the first. */
  read: StoredTree["messages"];
}

/** Reads conversations as their users see them: along the active branch. */
export interface ConversationTrees {
  treeOf(id: string): StoredTree;
  /** The active branch, or its newest messages, and how long all of it is. Asks only for what it needs. */
  shownBranch(id: string, count?: number): ShownBranch;
  /** From now on the user sees the branch that ends there. It also brings the conversation back from the archive. */
  showBranch(id: string, branch: ConversationMeta["activeBranch"]): ConversationMeta;
  /** Throws when nothing of them can be read: messages that are lost are no empty conversation. */
  textsOf(id: string, places: readonly PlacedMessage[]): ConversationMessage[];
}

export function createConversationTrees(list: ConversationList, files: ConversationFiles): ConversationTrees {
  function treeOf(id: string): StoredTree {
    const log = files.log(id);
    const tree = log.tree();
    if (!tree.isLegacy || !list.isWritable()) return tree;
    try {
      log.writeParents();
      ensureActiveBranch(id, tree);
      console.info(`[对话管理] 已将对话 ${id} 迁移到 parentId-tree 模型（${tree.messages.size} 条）`);
    } catch (error) {
      console.error(`[对话管理] 迁移对话失败 (${id}):`, error); // it can be read and continued all the same
    }
    return log.tree();
  }

  function ensureActiveBranch(id: string, { messages }: StoredTree): void {
    const meta = list.find(id);
    const tail = Array.from(messages.keys()).at(-1);
    if (!meta || !tail || meta.activeBranch || meta.activePath?.length) return;
    list.change(id, { activeBranch: { tail, length: branchTo(messages, tail).length } });
  }

  return {
    treeOf,

    shownBranch(id, count = Infinity) {
      const tail = list.find(id)?.activeBranch;
      if (tail && count !== Infinity) {
        for (const { messages, isLegacy } of files.log(id).newest()) {
          if (isLegacy) break;
          const places = branchTo(messages, tail.tail, count);
          if (places[0]?.parentId === null) return { places, length: places.length, read: messages };
          if (places.length >= count)
            return { places, length: Math.max(tail.length, places.length + 1), read: messages };
        }
      }
      const { messages } = treeOf(id);
      const branch = activeBranchIn(messages, list.find(id) ?? {});
      return { places: branch.slice(Math.max(0, branch.length - count)), length: branch.length, read: messages };
    },

    showBranch: (id, activeBranch) =>
      list.change(id, { activeBranch, activePath: undefined, updatedAt: Date.now(), archived: false }),

    textsOf(id, places) {
      const messages: ConversationMessage[] = [];
      for (const batch of files.log(id).read(places)) messages.push(...batch);
      if (messages.length === 0 && places.length > 0) throw new Error("对话消息损坏，拒绝迁移或修改");
      return messages;
    },
  };
}
