import { setImmediate as nextTurn } from "node:timers/promises";
import {
  branchTo,
  pathFault,
  treeSnapshot,
  versionsOf,
  type BranchPage,
  type BranchTreeSnapshot,
  type ConversationMessage,
} from "@riziro/shared/conversations";
import type { PayloadCodec } from "../blobs";
import type { ConversationFiles } from "./conversation-files";
import type { ConversationList } from "./conversation-list";
import type { PlacedMessage } from "./placed-message";
import type { ConversationTrees, ShownBranch } from "./shown-branch";

export interface ConversationReading {
  /** The newest messages of the active branch, or those that lead up to a message. Fails when they cannot be read. */
  getRecentMessages(id: string, limit: number, beforeId?: string): BranchPage;
  /** The active branch. */
  getConversationBranch(id: string): ConversationMessage[];
  /** The active branch for a model, with whole texts. Refuses a branch that is not exactly what the user chose. */
  getConversationBranchFull(id: string): Promise<ConversationMessage[]>;
  getBranchTree(id: string): BranchTreeSnapshot;
  /** What stands at the same places as the messages of the active branch: other replies, and questions as they were. */
  getOtherVersions(id: string): ConversationMessage[];
  /** The messages of all branches, in the order in which they were written. */
  getConversationMessages(id: string): ConversationMessage[];
  getMessageContent(id: string, messageId: string): string;
}

export function createConversationReading(
  list: ConversationList,
  files: ConversationFiles,
  trees: ConversationTrees,
  codec: PayloadCodec<ConversationMessage>,
): ConversationReading {
  async function wholeTextsOf(id: string, places: readonly PlacedMessage[]): Promise<ConversationMessage[]> {
    const messages: ConversationMessage[] = [];
    for (const batch of files.log(id).read(places)) {
      for (const stored of batch) {
        const { message, issues } = await codec.hydrate({ kind: "chat", id }, stored);
        if (issues.length > 0) throw new Error("Chat完整消息引用不可读取");
        messages.push(message);
      }
      await nextTurn(); // a long conversation must not hold up what streams elsewhere
    }
    if (messages.length === 0 && places.length > 0) throw new Error("Chat完整消息引用不可读取");
    return messages;
  }

  function strictBranch(id: string): PlacedMessage[] {
    const { messages, hasRepeatedIds } = trees.treeOf(id);
    const meta = list.find(id);
    if (!meta) throw new Error("Chat对话不存在");
    if (hasRepeatedIds) throw new Error("Chat消息ID重复");
    if (messages.size === 0) return [];
    const { activeBranch, activePath = [] } = meta;
    if (!activeBranch) {
      if (activePath.length === 0) throw new Error("Chat缺少权威activePath");
      if (new Set(activePath).size < activePath.length) throw new Error("Chat activePath重复");
      const firstLost = activePath.findIndex((messageId) => !messages.has(messageId));
      const known = firstLost === -1 ? activePath : activePath.slice(0, firstLost);
      if (known.length > 0 && pathFault(messages, known)) throw new Error("Chat activePath不连续");
    }
    return trees.shownBranch(id).places;
  }

  function branchBefore(id: string, messageId: string): ShownBranch {
    const { messages } = trees.treeOf(id);
    const places = branchTo(messages, messageId).slice(0, -1);
    return { places, length: places.length, read: messages };
  }

  return {
    getRecentMessages(id, limit, beforeId) {
      try {
        // With one more, the other versions of the first are among what is read: all were stored after their parent.
        const branch = beforeId === undefined ? trees.shownBranch(id, limit + 1) : branchBefore(id, beforeId);
        const places = branch.places.slice(Math.max(0, branch.places.length - limit));
        const versions = versionsOf(places[0]?.parentId === null ? trees.treeOf(id).messages : branch.read, places);
        return {
          messages: trees.textsOf(id, places),
          total: branch.length,
          hasMore: branch.length > places.length,
          ...(versions.length > 0 && { versions: Object.fromEntries(versions) }),
        };
      } catch (error) {
        console.error(`[对话管理] 读取最近消息失败 (${id}):`, error);
        throw new Error("读取最近消息失败", { cause: error });
      }
    },

    getConversationBranch: (id) => trees.textsOf(id, trees.shownBranch(id).places),

    getConversationBranchFull: async (id) => wholeTextsOf(id, strictBranch(id)),

    getBranchTree(id) {
      const { messages } = trees.treeOf(id);
      files.log(id).readPreviews();
      return treeSnapshot(
        messages,
        trees.shownBranch(id).places.map((place) => place.id),
      );
    },

    getOtherVersions(id) {
      const shown = new Set(trees.shownBranch(id).places.map((place) => place.id));
      const places = [...trees.treeOf(id).messages.values()];
      return trees.textsOf(
        id,
        places.filter((place) => !shown.has(place.id) && (place.parentId === null || shown.has(place.parentId))),
      );
    },

    getConversationMessages: (id) => trees.textsOf(id, [...trees.treeOf(id).messages.values()]),

    getMessageContent(id, messageId) {
      const place = trees.treeOf(id).messages.get(messageId);
      const [message] = place ? trees.textsOf(id, [place]) : [];
      if (!message) throw new Error(`消息不存在: ${messageId}`);
      return message.content;
    },
  };
}
