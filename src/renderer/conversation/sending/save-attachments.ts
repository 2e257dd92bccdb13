import type { ChatAttachment } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";

/** A file that goes with a question and is not with the host yet. */
export interface NewAttachment {
  filename: string;
  mediaType: string;
  /** Base64. */
  data: string;
}

/** All or none. What it throws is a sentence for the user. */
export async function saveAttachments(
  conversationId: string,
  attachments: readonly NewAttachment[],
): Promise<ChatAttachment[]> {
  const saved: ChatAttachment[] = [];
  for (const { filename, mediaType, data } of attachments) {
    try {
      saved.push((await desktopAPI.saveAttachment({ conversationId, filename, mediaType, data })).attachment);
    } catch (error) {
      console.error("[ChatView] 保存附件失败:", error);
      discardAttachments(saved);
      throw new Error(`附件「${filename}」保存失败，请重试`, { cause: error });
    }
  }
  return saved;
}

export function discardAttachments(saved: readonly ChatAttachment[]): void {
  for (const { localPath } of saved) {
    desktopAPI.deleteAttachment(localPath).catch((error: unknown) => console.warn("[ChatView] 删除附件失败:", error));
  }
}
