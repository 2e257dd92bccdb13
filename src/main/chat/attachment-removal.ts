/*
 * Deletes attachments below one folder. Both methods are the same function, which takes a path
 * inside that folder, be it a conversation's folder or one file.
 */
import { existsSync, rmSync } from "node:fs";
import { resolveInside } from "@riziro/session-store/files";

/** Attachments lie in one folder for each conversation and leave with what names them. */
export interface AttachmentRemoval {
  deleteConversationAttachments(id: string): void;
  deleteAttachment(localPath: string): void;
}

export function createAttachmentRemoval(attachmentsDir: string): AttachmentRemoval {
  function remove(path: string): void {
    if (!existsSync(attachmentsDir)) return;
    const resolved = resolveInside(attachmentsDir, path);
    // Removing the folder itself would take the attachments of every conversation with it.
    if (resolved === resolveInside(attachmentsDir, "")) throw new Error(`附件路径不在安全目录内: ${path}`);
    rmSync(resolved, { recursive: true, force: true });
  }
  return { deleteConversationAttachments: remove, deleteAttachment: remove };
}
