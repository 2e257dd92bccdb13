import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { DEFAULT_CONVERSATION_TITLE, type ConversationMeta } from "@riziro/shared/conversations";
import { isSafePathSegment } from "@riziro/shared/paths";
import { isDiskFull } from "../files";
import type { ConversationFiles } from "./conversation-files";
import { assertConversationId, type ConversationList } from "./conversation-list";
import type { ConversationStorePorts } from "./ports";

/** The conversations themselves, without their messages. */
export interface ConversationRecords {
  /** Without a title it is called `DEFAULT_CONVERSATION_TITLE`. */
  createConversation(title?: string, modelId?: string, channelId?: string, workspaceId?: string): ConversationMeta;
  getConversationMeta(id: string): ConversationMeta | undefined;
  /** The last changed first. */
  listConversations(includeArchived?: boolean): ConversationMeta[];
  /** Putting a list in order is no use of a conversation: it keeps its time, and stays in the archive if it is there. */
  updateConversationMeta(id: string, changes: Partial<ConversationMeta>): ConversationMeta;
  /** This is a use: it also brings the conversation back from the archive. */
  updateContextDividers(id: string, dividers: string[]): void;
  /** With its messages and attachments. */
  deleteConversation(id: string): void;
  /** Archives what was not used for so many days, and tells how many conversations that were. */
  autoArchiveConversations(days: number): number;
}

const DAY_MS = 86_400_000;

export function createConversationRecords(
  list: ConversationList,
  files: ConversationFiles,
  ports: ConversationStorePorts,
): ConversationRecords {
  function updateConversationMeta(id: string, changes: Partial<ConversationMeta>): ConversationMeta {
    assertConversationId(id);
    list.assertWritable();
    const meta = list.change(id, {
      // A path that is given replaces the branch that was followed until now.
      ...("activePath" in changes && { activeBranch: undefined }),
      ...changes,
    });
    console.info(`[对话管理] 已更新对话: ${meta.title} (${id})`);
    return meta;
  }

  function deleteFiles(id: string): void {
    for (const pathOf of [files.logPath, files.discardedPath]) {
      try {
        rmSync(pathOf(id), { force: true });
      } catch (error) {
        console.warn(`[对话管理] 删除消息文件失败 (${id}):`, error);
      }
    }
    try {
      ports.deleteConversationAttachments(id);
    } catch (error) {
      console.error(`[对话管理] 删除附件失败 (${id}):`, error);
    }
  }

  return {
    createConversation(title, modelId, channelId, workspaceId) {
      if (workspaceId && !isSafePathSegment(workspaceId)) throw new Error("INVALID_DOMAIN_REQUEST");
      list.assertWritable();
      const now = Date.now();
      const meta: ConversationMeta = {
        id: randomUUID(),
        title: title || DEFAULT_CONVERSATION_TITLE,
        modelId,
        channelId,
        ...(workspaceId && { workspaceId }),
        createdAt: now,
        updatedAt: now,
      };
      list.replace([...list.all(), meta]);
      console.info(`[对话管理] 已创建对话: ${meta.title} (${meta.id})`);
      return meta;
    },

    getConversationMeta: (id) => list.find(id),

    listConversations: (includeArchived = false) =>
      list
        .all()
        .filter(({ archived }) => includeArchived || !archived)
        .sort((a, b) => b.updatedAt - a.updatedAt),

    updateConversationMeta,

    updateContextDividers(id, dividers) {
      updateConversationMeta(id, { contextDividers: dividers, archived: false, updatedAt: Date.now() });
    },

    deleteConversation(id) {
      assertConversationId(id);
      list.assertWritable();
      const meta = list.find(id);
      if (!meta) {
        console.warn(`[对话管理] 对话不存在，跳过删除: ${id}`);
        return;
      }
      const unlist = () => list.replace(list.all().filter((conversation) => conversation !== meta));
      try {
        unlist();
        deleteFiles(id);
      } catch (error) {
        if (!isDiskFull(error)) throw error;
        // People delete to make room, and the shorter list needs some of it.
        deleteFiles(id);
        list.giveUpBackup();
        unlist();
      }
      console.info(`[对话管理] 已删除对话: ${meta.title} (${id})`);
    },

    autoArchiveConversations(days) {
      list.assertWritable();
      const limit = Date.now() - days * DAY_MS;
      const isIdle = ({ pinned, archived, updatedAt }: ConversationMeta) => !pinned && !archived && updatedAt < limit;
      const count = list.all().filter(isIdle).length;
      if (count === 0) return 0;
      list.replace(list.all().map((meta) => (isIdle(meta) ? { ...meta, archived: true } : meta)));
      console.info(`[对话管理] 自动归档 ${count} 个对话（阈值: ${days} 天）`);
      return count;
    },
  };
}
