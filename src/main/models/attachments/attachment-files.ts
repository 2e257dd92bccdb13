import { randomUUID } from "node:crypto";
import { existsSync, lstatSync, rmSync } from "node:fs";
import { extname, join } from "node:path";
import { atomicWriteFile, ensureFolder, PathOutsideError, resolveInside } from "@riziro/storage/files";
import type { ChatAttachment } from "@riziro/shared/conversations";
import { MAX_ATTACHMENT_SIZE } from "@riziro/shared/limits";
import { isSafePathSegment } from "@riziro/shared/paths";

/**
 * Attachments lie in one folder for each conversation, under names of our own: "<conversation>/<id>.<extension>". Beside a
 * picture that is too large for some models lies a smaller one for them.
 */
export interface AttachmentFiles {
  save(
    conversationId: string,
    filename: string,
    mediaType: string,
    bytes: Uint8Array,
    forModels?: Uint8Array,
  ): Promise<ChatAttachment>;
  /** The real path of a file that is there. */
  find(localPath: string): string;
  /** What models get of it. */
  findForModels(localPath: string): string;
  /** Undefined when it is gone. */
  sizeOf(localPath: string): number | undefined;
  remove(localPath: string): void;
  removeConversation(conversationId: string): void;
}

export const unsafePath = (path: unknown) => new Error(`附件路径不在安全目录内: ${String(path)}`);
export const missingFile = (path: string) => new Error(`附件文件不存在: ${path}`);

/** Whose attachment this is. Throws for a path that we cannot have formed. */
export function conversationOf(localPath: unknown): string {
  const names = typeof localPath === "string" ? localPath.split("/") : [];
  if (names.length !== 2 || !names.every(isSafePathSegment)) throw unsafePath(localPath);
  return names[0]!;
}

const smallerOne = (localPath: string) => localPath.replace(/\.[^./]*$/, ".for-models.jpg");

export function createAttachmentFiles(root: string): AttachmentFiles {
  /** No attachment is a link or lies behind one, not even one to another conversation's. */
  function pathOfAttachment(localPath: string): string {
    conversationOf(localPath);
    if (!existsSync(root)) return join(root, localPath);
    try {
      const place = resolveInside(root, localPath);
      if (place === join(resolveInside(root, ""), localPath)) return place;
    } catch (error) {
      if (!(error instanceof PathOutsideError)) throw error;
    }
    throw unsafePath(localPath);
  }

  function sizeOf(localPath: string): number | undefined {
    const status = lstatSync(pathOfAttachment(localPath), { throwIfNoEntry: false });
    return status?.isFile() ? status.size : undefined;
  }

  function find(localPath: string): string {
    if (sizeOf(localPath) === undefined) throw missingFile(localPath);
    return pathOfAttachment(localPath);
  }

  return {
    async save(conversationId, filename, mediaType, bytes, forModels) {
      if (bytes.length > MAX_ATTACHMENT_SIZE) throw new Error(`文件 ${filename} 超过 100MB 大小限制，无法保存`);
      const id = randomUUID();
      const extension = extname(filename);
      const localPath = `${conversationId}/${id}${/^\.[\w+-]{1,20}$/.test(extension) ? extension : ".bin"}`;
      ensureFolder(root);
      if (forModels) await atomicWriteFile(pathOfAttachment(smallerOne(localPath)), forModels);
      await atomicWriteFile(pathOfAttachment(localPath), bytes);
      console.info(`[附件服务] 已保存附件: ${filename} → ${localPath} (${bytes.length} 字节)`);
      return { id, filename, mediaType, localPath, size: bytes.length };
    },
    find,
    findForModels: (localPath) => find(sizeOf(smallerOne(localPath)) ? smallerOne(localPath) : localPath),
    sizeOf,
    remove(localPath) {
      for (const path of [smallerOne(localPath), localPath]) rmSync(pathOfAttachment(path), { force: true });
    },
    removeConversation(conversationId) {
      try {
        if (!isSafePathSegment(conversationId)) throw unsafePath(conversationId);
        const folder = join(root, conversationId);
        if (!lstatSync(folder, { throwIfNoEntry: false })) return;
        rmSync(folder, { recursive: true }); // of a link, only the link
        console.info(`[附件服务] 已删除对话附件目录: ${conversationId}`);
      } catch (error) {
        console.warn(`[附件服务] 删除对话附件目录失败: ${conversationId}`, error);
      }
    },
  };
}
