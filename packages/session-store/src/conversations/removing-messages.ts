import { randomUUID } from "node:crypto";
import { subtreeOf, type ConversationMessage } from "@riziro/shared/conversations";
import type { ConversationFiles } from "./conversation-files";
import type { ConversationList } from "./conversation-list";
import type { DiscardedSegments } from "./discarded-segments";
import type { ConversationStorePorts } from "./ports";
import type { ConversationTrees } from "./shown-branch";

/** Deleting and truncating take all that hangs under the message along, and answer how the active branch ends then. */
export interface ConversationPruning {
  deleteMessageFromTree(id: string, messageId: string): ConversationMessage[];
  /**
   * Takes back the conversation to before this message. What was there can still be searched. The attachments of the
   * message itself can be kept for the one that takes its place.
   */
  truncateMessagesFrom(id: string, messageId: string, preserveFirstMessageAttachments?: boolean): ConversationMessage[];
  /** Whether a message of any branch has this file, which then leaves with the last such message. */
  namesAttachment(id: string, localPath: string): boolean;
}

/** Who wants more reads it page by page. */
const ANSWERED_MESSAGES = 100;

export function createConversationPruning(
  list: ConversationList,
  files: ConversationFiles,
  trees: ConversationTrees,
  discarded: DiscardedSegments,
  ports: ConversationStorePorts,
): ConversationPruning {
  const shownMessages = (id: string) => trees.textsOf(id, trees.shownBranch(id, ANSWERED_MESSAGES).places);

  /** The branch is cut before what will be removed. A conversation that loses its beginning shows another one. */
  function cutBranch(id: string, removed: ReadonlySet<string>): void {
    const shown = trees.shownBranch(id).places;
    const left = shown.filter((message) => !removed.has(message.id));
    if (left.length === shown.length) return;
    const roots = [...trees.treeOf(id).messages.values()].filter(({ parentId }) => parentId === null);
    const tail = left.at(-1) ?? roots.find((message) => !removed.has(message.id));
    // Where nothing is left nothing is shown, and until then it is still the branch that the user chose.
    if (tail) trees.showBranch(id, { tail: tail.id, length: Math.max(1, left.length) });
  }

  function deleteUnusedAttachments(id: string, paths: ReadonlySet<string>): void {
    if (paths.size === 0) return;
    const stillNamed = files.log(id).attachmentPaths();
    for (const path of paths) {
      if (stillNamed.has(path)) continue;
      try {
        ports.deleteAttachment(path);
      } catch (error) {
        console.error(`[对话管理] 删除附件失败 (${path}):`, error);
      }
    }
  }

  /** Tells how many messages went; none when there is no such message. */
  function remove(id: string, messageId: string, { keepsSegment = false, keepsFirstAttachments = false } = {}): number {
    ports.assertWritable?.();
    list.get(id);
    const { messages } = trees.treeOf(id);
    if (!messages.has(messageId)) return 0;
    const log = files.log(id);
    const subtree = subtreeOf(messages, messageId);
    const paths = log.attachmentPaths((other) => subtree.has(other) && !(keepsFirstAttachments && other === messageId));
    if (keepsSegment) {
      const segment = [...log.read([...messages.values()].filter((place) => subtree.has(place.id)))].flat();
      discarded.add(id, { entryId: randomUUID(), discardedAt: Date.now(), reason: "truncated", segment });
    }
    // In this order a crash between the two costs nobody the branch that they were on.
    cutBranch(id, subtree);
    log.remove(subtree);
    deleteUnusedAttachments(id, paths);
    return subtree.size;
  }

  return {
    namesAttachment: (id, localPath) => files.log(id).attachmentPaths().has(localPath),

    deleteMessageFromTree(id, messageId) {
      const count = remove(id, messageId);
      if (count > 0) console.info(`[对话管理] 已删除子树 (${messageId}, 共 ${count} 节点)`);
      else console.warn("[对话管理] 消息不存在:", messageId);
      return shownMessages(id);
    },

    truncateMessagesFrom(id, messageId, keepsFirstAttachments = false) {
      const count = remove(id, messageId, { keepsSegment: true, keepsFirstAttachments });
      if (count > 0) console.info(`[对话管理] 已从消息截断: ${messageId} (对话 ${id})`);
      else console.warn(`[对话管理] 截断起点消息不存在: ${messageId}`);
      return shownMessages(id);
    },
  };
}
