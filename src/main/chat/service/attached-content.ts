/*
 * Turns a stored message into the form that a model is sent. The text of documents is appended to
 * the question, pictures are read as base64, and an attachment that the ports take for neither is
 * left out. A document that cannot be read becomes a note in the text, but a picture that cannot
 * be read rejects the whole call.
 */
import type { ChatAttachment, ConversationMessage } from "@riziro/shared/conversations";
import type { ModelMessage } from "./protocols";

export interface AttachmentPorts {
  isImage(mediaType: string): boolean;
  isDocument(mediaType: string): boolean;
  readAsBase64(localPath: string): string | Promise<string>;
  extractText(localPath: string): Promise<string>;
}

type Written = Pick<ConversationMessage, "role" | "content" | "reasoning" | "attachments">;

/** A message as the model gets it: pictures beside the text, documents in it. */
export async function formModelMessage(message: Written, ports: AttachmentPorts): Promise<ModelMessage> {
  const { content, reasoning, attachments = [] } = message;
  if (message.role !== "user") return { role: "assistant", content, reasoning, images: [] };
  const documents = attachments.filter(({ mediaType }) => ports.isDocument(mediaType));
  // Read side by side, yet joined in the order of the attachments.
  const texts = await Promise.all(documents.map((document) => quoteDocument(document, ports)));
  const pictures = attachments.filter(({ mediaType }) => ports.isImage(mediaType));
  const images = pictures.map(async ({ mediaType, localPath }) => ({
    mediaType,
    data: await ports.readAsBase64(localPath),
  }));
  return { role: "user", content: content + texts.join(""), images: await Promise.all(images) };
}

async function quoteDocument({ filename, localPath }: ChatAttachment, ports: AttachmentPorts): Promise<string> {
  let text: string;
  try {
    text = await ports.extractText(localPath);
    // A note instead of nothing, so the model can tell an empty file from a missing one.
    if (!text.trim()) text = "[文件内容为空]";
  } catch (error) {
    console.warn(`[聊天服务] 文档提取失败: ${filename}`, error);
    text = `[文件内容提取失败: ${(error instanceof Error && error.message) || "未知错误"}]`;
  }
  return `\n<file name="${filename}">\n${text}\n</file>`;
}
