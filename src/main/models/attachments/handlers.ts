import { readFile } from "node:fs/promises";
import { win32 } from "node:path";
import type { DocumentReader } from "@riziro/documents";
import type { DesktopRuntime, DesktopWindow, PageMessages } from "@riziro/desktop";
import { fetchPicture, type HttpClient } from "@riziro/desktop/network";
import type { ConversationStore } from "@riziro/storage/conversations";
import { atomicWriteFile, fittingName, openableCopy, type OpenableCopy } from "@riziro/storage/files";
import { MAX_ATTACHMENT_SIZE } from "@riziro/shared/limits";
import type { Attachments } from ".";
import { conversationOf } from "./attachment-files";
import { checkedUpload } from "./checked-attachments";
import { drawPicture } from "./draw-picture";
import { attachmentFilters, readPickedFiles } from "./picked-files";

interface AttachmentHandlerPorts {
  attachments: Attachments;
  conversations: Pick<ConversationStore, "getConversationMeta" | "namesAttachment">;
  desktop: Pick<DesktopRuntime, "dialogs" | "clipboard">;
  documents: Pick<DocumentReader, "preview">;
  http(): HttpClient;
  /** Tells later whether the window still works with whoever has its pictures. */
  markOwner(window: DesktopWindow): () => boolean;
  /** For what lives only as long as somebody looks at it. */
  previewDir: string;
}

export function registerAttachmentHandlers(messages: PageMessages, ports: AttachmentHandlerPorts): void {
  const { attachments, conversations, desktop } = ports;
  const exists = (conversationId: string) => Boolean(conversations.getConversationMeta(conversationId));

  messages.handle("chat:save-attachment", async (_, input) => {
    const { conversationId, filename, mediaType, data, forModels } = checkedUpload(input);
    if (exists(conversationId)) {
      const files = [Buffer.from(data, "base64"), forModels ? Buffer.from(forModels, "base64") : undefined] as const;
      const attachment = await attachments.save(conversationId, filename, mediaType, ...files);
      if (exists(conversationId)) return { attachment };
      attachments.removeConversation(conversationId); // deleted while the file was written
    }
    throw new Error(`对话不存在: ${conversationId}`);
  });
  messages.handle("chat:read-attachment", async (_, path, sessionId) =>
    (await attachments.read(path, sessionId)).toString("base64"),
  );
  // The request carries nothing of the person, who has asked to see this picture of a reply.
  messages.handle("attachment:fetch-picture", async (_, address) => {
    const { bytes, mediaType } = await fetchPicture(ports.http(), address);
    return `data:${mediaType};base64,${bytes.toString("base64")}`;
  });
  messages.handle("attachment:draw-picture", (_, filename, data) => {
    if (typeof data !== "string" || data.length > MAX_ATTACHMENT_SIZE * 1.4) throw new Error("图片太大");
    return drawPicture(ports.documents, String(filename), Buffer.from(data, "base64"));
  });
  messages.handle("chat:extract-attachment-text", (_, path, sessionId) => attachments.extractText(path, sessionId));
  messages.handle("attachment:copy-to-open", async (_, localPath, filename) => {
    const { filePath, isChanged } = await copyToOpen(attachments.find(localPath), String(filename), ports.previewDir);
    return { filePath, isChanged };
  });
  // A draft that outlived a crash may still list what was sent. Such a file leaves with its message only.
  messages.handle("chat:delete-attachment", (_, localPath) => {
    const conversationId = conversationOf(localPath);
    if (!exists(conversationId) || !conversations.namesAttachment(conversationId, localPath)) {
      attachments.remove(localPath);
    }
  });

  messages.handle("chat:open-file-dialog", async ({ window }) =>
    readPickedFiles(await desktop.dialogs.openFiles({ window, multiple: true, filters: attachmentFilters })),
  );
  messages.handle("chat:save-image-as", async ({ window }, path, name, sessionId) => {
    const bytes = await attachments.read(path, sessionId);
    // The page proposes a name, never a folder; this form of `basename` knows both kinds of separator.
    const suggestedPath = (typeof name === "string" && win32.basename(name).replaceAll("\0", "")) || "image.png";
    const isSameOwner = ports.markOwner(window);
    const chosen = await desktop.dialogs.saveFile({ window, title: "保存图片", suggestedPath });
    if (!chosen) return false;
    if (!isSameOwner()) throw new Error("Core已切换，取消旧Core图片导出");
    await atomicWriteFile(chosen, bytes, 0o644);
    return true;
  });
}

/** What a system refuses in a name, and what leads out of a folder. */
const impossibleInNames = /[\p{Cc}<>:"/\\|?*]/gu;

/** The file lies under a name of our own. Other views and programs get a copy under the person's name for it. */
async function copyToOpen(source: string, filename: string, folder: string): Promise<OpenableCopy> {
  const name = filename.replace(impossibleInNames, "_").replace(/^\.+|[. ]+$/g, "") || "附件";
  return openableCopy(folder, fittingName(name), await readFile(source));
}
