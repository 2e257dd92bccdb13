import { randomUUID } from "node:crypto";
import { branchTo, pathFault, type ConversationMessage, type ConversationMeta } from "@riziro/shared/conversations";
import type { ConversationFiles } from "./conversation-files";
import type { ConversationList } from "./conversation-list";
import type { ConversationTrees } from "./shown-branch";

export type NewMessage = Pick<ConversationMessage, "role" | "content"> & Partial<ConversationMessage>;

export interface ConversationGrowth {
  /** Adds a message to the active branch; under another parent it begins a branch there, which becomes active. */
  appendBranchTail(id: string, message: NewMessage): ConversationMessage;
  /** Adds another version of a message beside it; the branch that ends there becomes active. */
  forkBranchAt(
    id: string,
    anchorId: string,
    payload: Pick<ConversationMessage, "role" | "content" | "attachments">,
  ): ConversationMessage;
  /** The path may end at any message. */
  setActivePath(id: string, path: string[]): ConversationMeta;
  /** Adds the message as it is. The active branch stays. */
  appendMessage(id: string, message: ConversationMessage): void;
}

export function createConversationGrowth(
  list: ConversationList,
  files: ConversationFiles,
  trees: ConversationTrees,
): ConversationGrowth {
  /** Who tries again after a failure finds the message among the newest. */
  function assertNewId(id: string, messageId: string): void {
    const [newest = trees.treeOf(id)] = files.log(id).newest();
    if (newest.messages.has(messageId)) throw new Error("Chat消息ID重复");
  }

  function activeTail(id: string): { parentId: string | null; length: number } {
    const { places, length } = trees.shownBranch(id, 1);
    return { parentId: places[0]?.id ?? null, length };
  }

  function add(id: string, message: ConversationMessage, branchLength: number): ConversationMessage {
    list.get(id); // first: a message of a deleted conversation must not bring back its log
    files.log(id).append(message);
    try {
      trees.showBranch(id, { tail: message.id, length: branchLength });
    } catch (error) {
      // Who hears of a failure tries again, and must not find the message twice then.
      files.log(id).takeBack(message.id);
      throw error;
    }
    return message;
  }

  return {
    appendBranchTail(id, { id: givenId, parentId: givenParentId, ...message }) {
      list.assertWritable();
      if (givenId !== undefined) assertNewId(id, givenId);
      const messageId = givenId ?? randomUUID();
      let { parentId, length } = activeTail(id);
      if (typeof givenParentId === "string" && givenParentId !== parentId) {
        const branch = branchTo(trees.treeOf(id).messages, givenParentId);
        if (branch.length === 0) throw new Error(`activePath 链不连续：${parentId} → ${messageId}`);
        [parentId, length] = [givenParentId, branch.length];
      }
      return add(id, { ...message, id: messageId, parentId, createdAt: message.createdAt ?? Date.now() }, length + 1);
    },

    forkBranchAt(id, anchorId, { role, content, attachments }) {
      list.assertWritable();
      const { messages } = trees.treeOf(id);
      const anchor = messages.get(anchorId);
      if (!anchor) throw new Error(`找不到 anchor 消息: ${anchorId}`);
      const { parentId } = anchor;
      const message = { id: randomUUID(), parentId, role, content, attachments, createdAt: Date.now() };
      add(id, message, branchTo(messages, anchorId).length);
      console.info(`[对话管理] forkBranchAt ${anchorId} → 新节点 ${message.id} (parent=${parentId})`);
      return message;
    },

    setActivePath(id, path) {
      list.assertWritable();
      const fault = pathFault(trees.treeOf(id).messages, path);
      if (fault) throw new Error(fault);
      const meta = trees.showBranch(id, { tail: path.at(-1)!, length: path.length });
      console.info(`[对话管理] 已设置 activePath (${id}, ${path.length} 节点)`);
      return meta;
    },

    appendMessage(id, message) {
      try {
        list.assertWritable();
        list.get(id);
        assertNewId(id, message.id);
        files.log(id).append(message);
        list.change(id, { updatedAt: Date.now(), archived: false });
      } catch (error) {
        console.error(`[对话管理] 追加消息失败 (${id}):`, error);
        throw new Error("追加消息失败", { cause: error });
      }
    },
  };
}
