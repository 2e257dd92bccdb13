import { setImmediate as nextTurn } from "node:timers/promises";
import { subtreeOf, type ConversationMessage } from "@riziro/shared/conversations";
import { createKeyedQueue } from "../work";
import type { ConversationFiles } from "./conversation-files";
import type { ConversationList } from "./conversation-list";
import type { ConversationStorePorts } from "./ports";
import type { ConversationTrees } from "./shown-branch";

/** Deleting takes all that hangs under the message along, and answers how the active branch ends then. */
export interface ConversationPruning {
  deleteMessageFromTree(id: string, messageId: string): Promise<ConversationMessage[]>;
  /** Whether a message of any branch has this file, which then leaves with the last such message. */
  namesAttachment(id: string, localPath: string): boolean;
}

/** Who wants more messages reads them page by page. */
const ANSWERED_MESSAGES = 100;

export function createConversationPruning(
  list: ConversationList,
  files: ConversationFiles,
  trees: ConversationTrees,
  ports: ConversationStorePorts,
): ConversationPruning {
  const removals = createKeyedQueue();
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

  /**
   * Tells how many messages went; none when there is no such message. A long log is read while other work goes on, and
   * what is written meanwhile calls the removal off: nobody shall lose a message that they have not seen.
   */
  async function remove(id: string, messageId: string): Promise<number> {
    list.assertWritable();
    list.get(id);
    const log = files.log(id);
    let assertUnchanged = log.expectUnchanged();
    await log.loadTree();
    assertUnchanged();
    const { messages } = trees.treeOf(id);
    if (!messages.has(messageId)) return 0;
    assertUnchanged = log.expectUnchanged(); // a legacy log has just been written anew
    const subtree = subtreeOf(messages, messageId);
    const paths = await log.loadAttachmentPaths((other) => subtree.has(other));
    await nextTurn();
    await log.remove(subtree, () => {
      list.assertWritable();
      assertUnchanged();
      // Before the log changes: a crash between the two then costs nobody the branch that they were on.
      cutBranch(id, subtree);
    });
    deleteUnusedAttachments(id, paths);
    return subtree.size;
  }

  return {
    namesAttachment: (id, localPath) => files.log(id).attachmentPaths().has(localPath),

    async deleteMessageFromTree(id, messageId) {
      const count = await removals.run(id, () => remove(id, messageId));
      if (count > 0) console.info(`[对话管理] 已删除子树 (${messageId}, 共 ${count} 节点)`);
      else console.warn("[对话管理] 消息不存在:", messageId);
      return shownMessages(id);
    },
  };
}
