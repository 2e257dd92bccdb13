import {
  activeBranchIn,
  branchTo,
  type ConversationMessage,
  type ConversationMeta,
} from "@riziro/shared/conversations";
import type { ConversationFiles } from "./conversation-files";
import type { ConversationList } from "./conversation-list";
import type { MessageLog } from "./message-log";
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

/** Asks for no more than it needs. */
function newestIn(log: MessageLog): StoredTree {
  for (const tree of log.newest()) if (tree.messages.size > 0) return tree;
  return log.tree();
}

export function createConversationTrees(list: ConversationList, files: ConversationFiles): ConversationTrees {
  /** Records of the list that know their log. Each change makes a new one, and so does another program. */
  const upToDate = new WeakSet<ConversationMeta>();

  /**
   * Every message that is stored changes the list too. One that is older than the log's newest message has come back from a
   * sync program or a backup, and its branch would hide what was said since.
   */
  function recordOf(id: string): ConversationMeta | undefined {
    const record = list.find(id);
    if (!record || upToDate.has(record)) return record;
    upToDate.add(record);
    const log = files.log(id);
    const newest = newestIn(log);
    const last = [...newest.messages.values()].at(-1);
    if (!last || newest.isLegacy || last.createdAt <= record.updatedAt) return record;
    const branch = { tail: last.id, length: branchTo(log.tree().messages, last.id).length };
    console.warn(`[对话管理] 对话列表比记录旧，已按记录显示最新的消息: ${id}`);
    if (list.isWritable()) return showBranch(id, branch, last.createdAt);
    const { activePath: _, ...others } = record;
    return { ...others, activeBranch: branch };
  }

  function showBranch(id: string, activeBranch: ConversationMeta["activeBranch"], updatedAt = Date.now()) {
    const record = list.change(id, { activeBranch, activePath: undefined, updatedAt, archived: false });
    upToDate.add(record);
    return record;
  }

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
      const record = recordOf(id);
      const tail = record?.activeBranch;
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
      const branch = activeBranchIn(messages, record ?? {});
      return { places: branch.slice(Math.max(0, branch.length - count)), length: branch.length, read: messages };
    },

    showBranch: (id, activeBranch) => showBranch(id, activeBranch),

    textsOf(id, places) {
      const messages: ConversationMessage[] = [];
      for (const batch of files.log(id).read(places)) messages.push(...batch);
      if (messages.length === 0 && places.length > 0) throw new Error("对话消息损坏，拒绝迁移或修改");
      return messages;
    },
  };
}
