import type { ModelMessage } from "@riziro/model-client";
import {
  isImageAttachment,
  pictureTypeOf,
  type ChatAttachment,
  type ConversationMessage,
} from "@riziro/shared/conversations";

export interface AttachmentPorts {
  readForModels(localPath: string): Promise<Buffer>;
  extractText(localPath: string): Promise<string>;
}

type Written = Pick<ConversationMessage, "role" | "content" | "reasoning" | "attachments">;
type Picture = ModelMessage["images"][number];

/**
 * A message as the model gets it: pictures beside the text, documents in it. Of a file that cannot be read the model
 * is told in words, since every later turn sends the message again and would fail with it.
 */
export async function formModelMessage(message: Written, ports: AttachmentPorts): Promise<ModelMessage> {
  const { content, reasoning, attachments = [] } = message;
  const isQuestion = message.role === "user";
  const reading = attachments.flatMap((attachment) => {
    if (!isImageAttachment(attachment.mediaType)) return quoteDocument(attachment, ports);
    return isQuestion ? readPicture(attachment, ports) : []; // no service takes pictures in a reply
  });
  const parts = await Promise.all(reading);
  return {
    role: isQuestion ? "user" : "assistant",
    content: content + parts.filter((part) => typeof part === "string").join(""),
    reasoning,
    images: parts.filter((part) => typeof part !== "string"),
  };
}

async function readPicture({ filename, localPath }: ChatAttachment, ports: AttachmentPorts): Promise<Picture | string> {
  try {
    const bytes = await ports.readForModels(localPath);
    const mediaType = pictureTypeOf(bytes);
    if (!mediaType) throw new Error("图片已损坏或格式不受支持");
    return { mediaType, data: bytes.toString("base64") };
  } catch (error) {
    console.warn(`[聊天服务] 图片读取失败: ${filename}`, error);
    return quoted(filename, `[图片读取失败: ${reasonOf(error)}]`);
  }
}

async function quoteDocument({ filename, localPath }: ChatAttachment, ports: AttachmentPorts): Promise<string> {
  try {
    const text = await ports.extractText(localPath);
    return quoted(filename, text.trim() ? text : "[文件内容为空]");
  } catch (error) {
    console.warn(`[聊天服务] 文档提取失败: ${filename}`, error);
    return quoted(filename, `[文件内容提取失败: ${reasonOf(error)}]`);
  }
}

/** A name cannot end its tag and go on as if the user had written it. */
function quoted(filename: string, text: string): string {
  const name = filename.replace(/["<>\p{Cc}]/gu, (character) => `&#${character.charCodeAt(0)};`);
  return `\n<file name="${name}">\n${text}\n</file>`;
}

/** The system's own errors name paths of this machine, which are none of a provider's business. */
function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return "未知错误";
  return "syscall" in error ? "无法读取文件" : error.message || "未知错误";
}
